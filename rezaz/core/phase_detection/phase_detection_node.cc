/*
 * Pairs phase-detection images or statistics with the exposure, lens position and settings of
 * their frame, has a controller's context compute defocus results from them and sends those on. A
 * node runs either a sparse group or a hardware group, the latter with a software group beside it
 * if asked; a power-mode group is always there and a raw dump group is optional. AddGroup records
 * the handler of each group, and ProcessInput looks it up by name. The processing handlers send an
 * unfinished payload first and have it completed afterwards. They need the context, which exists
 * only between StartImpl and StopImpl.
 */
#include "rezaz/core/phase_detection/phase_detection_node.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using rezaz_api::PdafRoi;
using rezaz_api::PdafStatsResults;
using rezaz_api::SwPdafSettings;
using enum PhaseDetectionInputType;

// Read once in the node's constructor, so a change reaches only nodes built after it.
constexpr Property<bool> kBypassSparse{"vendor.camera.debug.pdaf_bypass_sparse_pd", false,
                                       "sparse phase detection always reports that the picture is in focus"};

// How long FindFaceRoi waits for the faces of a frame, after Stretched has been applied. Past it
// the frame goes on without a face window.
constexpr Duration kFaceDetectionLimit = Milliseconds(60);
// The middle of a picture of 12 megapixels.
constexpr PdafRoi kDefaultWindow = {
    .grid_width = 1, .grid_height = 1, .cell_width = 1344, .cell_height = 1008, .start_x = 1344, .start_y = 1008};

// Under which the performance analyzer counts the groups.
constexpr uint8_t kSoftwareMetric = 5;
constexpr uint8_t kHardwareMetric = 7;
constexpr uint8_t kSparseMetric = 8;

// Declared for the request ports built by FrameInputs. Only kRoiScale is read in the code below;
// the metadata as a whole travels to the controller in PerFrameInfo.
MetadataAccessList ReadTags() {
  return MetadataAccessList({tags::kTag093, tags::kPdDebugRequest, tags::kTag0bf, tags::k3aVideoMetadataMode,
                             tags::kRoiScale, tags::kTag145, ANDROID_CONTROL_ZOOM_RATIO});
}

// Whatever is neither sparse nor quad becomes kDual. That would include kInvalid, which the CHECK
// in Make keeps out.
PhaseDetectionSolutionType ToSolutionType(PhaseDetectionInputType type) {
  if (type == kSparse) return PhaseDetectionSolutionType::kSparse;
  return type == kQuad ? PhaseDetectionSolutionType::kQuad : PhaseDetectionSolutionType::kDual;
}

// The last of that type.
PdafCalibration SelectCalibration(const std::vector<PdafCalibration>& entries, PdDataType type) {
  const auto entry = std::find_if(entries.rbegin(), entries.rend(),
                                  [type](const PdafCalibration& e) { return e.pd_data_type == type; });
  // A type without an entry is no error: the stream then gets a default-constructed calibration.
  return entry != entries.rend() ? *entry : PdafCalibration();
}

StatusOr<PdStreamCalibration> DescribeStream(const std::optional<rezaz_api::SensorImage>& image, HalPixelFormat format,
                                             PdafCalibration calibration) {
  // Reached from StartImpl, so a sensor mode without the needed image keeps the node from
  // starting.
  if (!image) return FailedPreconditionError("The sensor mode lacks a phase-detection image");
  ASSIGN_OR_RETURN(const ImageFormat layout, ImageFormat::Make(image->size, format));
  const ImageFormat::Component& raw = layout.components().front();
  // Bytes of a row without its padding. With 1344 pixels of 10 bits that is 1344 * 10 / 8 = 1680,
  // and a stride of 1728 leaves 48 bytes of padding. Multiplying first matters, since 10 / 8 alone
  // would round down to 1.
  const int32_t row_bytes = image->size.width * raw.bits_per_pixel / 8;
  return PdStreamCalibration{image->size, static_cast<uint32_t>(raw.row_stride_bytes - row_bytes),
                             std::move(calibration)};
}

// Every format other than RAW10 counts as 16 bits.
int32_t BitsOf(HalPixelFormat format) { return format == HalPixelFormat::RAW10 ? 10 : 16; }

// Takes errors as well as results, so a payload that has already been sent is also completed when
// the computation fails.
void Complete(PdResultsOr results, PdafStatsPayload& payload) {
  CompletePdResults(std::move(results), "Phase detection failed: ", payload);
}

// The payload leaves while still empty, and receivers hold the same object as the caller. Whoever
// calls this must see to it that the payload gets completed on each path that follows, or
// receivers are left waiting.
std::shared_ptr<PdafStatsPayload> SendPending(NodeRun& run, TypedOutputPort<PdafStatsPayload>& port, int32_t index) {
  const auto payload = std::make_shared<PdafStatsPayload>();
  run.Send(port, payload, index);
  return payload;
}

// Records when the controller gets a frame, and when and how that ends.
class ProcessingMarks {
 public:
  ProcessingMarks(const NodePerformanceAnalyzer& performance, const PdafStatsPayload& payload)
      : performance_(performance), payload_(payload) {
    performance_.InjectEvent("controller_processing-begin");
  }
  // Reads the fence when the scope ends, so the recorded status is the one the payload has at that
  // moment. In the handlers that is after the call into the context has returned.
  ~ProcessingMarks() {
    // Spares building the event's text when nobody is measuring.
    if (!performance_.analyzer()) return;
    performance_.InjectEvent(StrCat("controller_processing-end-status:", Fence::GetStatus(payload_.fence).ToString()));
  }
  // A copy would record the end a second time.
  ProcessingMarks(const ProcessingMarks&) = delete;
  ProcessingMarks& operator=(const ProcessingMarks&) = delete;

 private:
  const NodePerformanceAnalyzer performance_;
  // Only a reference, so the payload must live longer than the marks. The handlers declare their
  // shared pointer first, and locals are destroyed in reverse order.
  const PdafStatsPayload& payload_;
};

// One value of confidence 1, its other fields left at their defaults, for a single window. That
// window is smaller than kDefaultWindow but has the same centre: 1512 + 1008 / 2 = 2016 across and
// 1134 + 756 / 2 = 1512 down.
PdResultsOr MakeInFocusResults() {
  constexpr size_t kDebugWords = 40;
  const std::vector<rezaz_api::PdafDefocusValue> values = {{.confidence = 1}};
  const std::vector<PdafRoi> rois = {
      // the middle of 12 megapixels
      {.grid_width = 1, .grid_height = 1, .cell_width = 1008, .cell_height = 756, .start_x = 1512, .start_y = 1134}};
  // Create takes ownership of two grids, so the same content is built twice rather than shared.
  const auto make = [&] { return std::make_unique<rezaz_api::PdafGridDefocusResults>(values, rois, 1, 0); };
  return PdafStatsResults::Create(make(), make(), std::vector<uint32_t>(kDebugWords), "", 0, 0, 0);
}

// Null without settings as well as for an empty list. Otherwise it points into the settings and is
// good only as long as they are; windows after the first are ignored.
const PdafRoi* FindWindow(const SwPdafSettings* config) {
  return config != nullptr && !config->rois.empty() ? &config->rois.front() : nullptr;
}

}  // namespace

std::ostream& operator<<(std::ostream& os, PhaseDetectionInputType type) {
  // Indexed by the numeric value of the type, so the order here has to follow the enum.
  constexpr std::string_view kNames[] = {"Invalid", "kDual", "kQuad", "kSparse"};
  const auto value = static_cast<uint32_t>(type);
  // The cast to unsigned turns a negative value into a large one, so this one comparison catches
  // values off either end.
  if (value < std::size(kNames)) return os << kNames[value];
  return os << "Unknown PhaseDetectionInputType: " << value << ".";
}

StatusOr<std::shared_ptr<PhaseDetectionNode>> PhaseDetectionNode::Make(std::string_view name,
                                                                       const DeviceContext& device_context,
                                                                       const PhaseDetectionNodeSpec& spec) {
  const PerfTrace trace(0, "PhaseDetectionNode::Make");
  // An invalid type is a caller's mistake and aborts, whereas a controller that cannot be had is
  // reported as a status.
  CHECK(spec.input_type != PhaseDetectionInputType::kInvalid);
  const std::string for_camera = " for camera_id(" + CameraIdToString(spec.camera_id) + ") from device_context.";
  Controllers controllers;
  // Looked up for the whole device; the two controllers after it belong to the camera of the spec.
  ASSIGN_OR_RETURN(controllers.phase_detection, device_context.GetController<PhaseDetectionController>(),
                   name << " failed to get PhaseDetectionController from device_context.");
  ASSIGN_OR_RETURN(controllers.calibration_data,
                   device_context.GetController<CalibrationDataController>(spec.camera_id),
                   name << " failed to get CalibrationDataController" << for_camera);
  ASSIGN_OR_RETURN(controllers.actuator, device_context.GetController<ActuatorController>(spec.camera_id),
                   name << " failed to get ActuatorController" << for_camera);
  return std::make_shared<PhaseDetectionNode>(name, std::move(controllers), spec);
}

// Ties a request to the measurements it has to be read with: the request comes from the window
// `now`, the other three from `measured`. For software_ the latter is shifted back by the sensor's
// delay, so with a delay of 2 the request of frame 10 meets the exposure data of frame 8. The name
// of the exposure config is appended without an underscore, so the caller must include one if it
// is wanted.
PhaseDetectionNode::FrameInputs::FrameInputs(std::string_view prefix, const WindowParams& now,
                                             const WindowParams& measured, std::string_view exposure_config_name)
    : request(fmt::format("{}_request", prefix), ReadTags(), now),
      ae_data(fmt::format("{}_ae_data", prefix), measured),
      exposure_config(fmt::format("{}{}", prefix, exposure_config_name), measured),
      shutter(fmt::format("{}_shutter", prefix), measured) {}

// Members are initialised in the order the class declares them, and there batch_ and
// delayed_batch_ must precede software_ and faces_, which are built from them. Size and skip of
// batch_ are equal, so windows neither overlap nor leave gaps: a batch size of 4 gives frames 0 to
// 3, then 4 to 7. The power-mode and readiness ports set only the skip.
PhaseDetectionNode::PhaseDetectionNode(std::string_view name, Controllers controllers,
                                       const PhaseDetectionNodeSpec& spec)
    : Node(name, /*instance_parallelizable=*/true),
      spec_(spec),
      controllers_(std::move(controllers)),
      is_sparse_(spec.input_type == kSparse),
      is_synchronised_(spec.sensor.pd_pipeline_kind == kPdDataSynchronised),
      bypass_sparse_pd_(kBypassSparse.Get()),
      log_enabled_(kPdafLogEnabled.Get()),
      force_default_config_(kForceDefaultPdafConfig.Get()),
      batch_{.size = spec.batch_size, .skip = spec.batch_size},
      delayed_batch_(batch_.WithOffset(-spec.sensor_pipeline_delay)),
      software_("software_pd", batch_, delayed_batch_),
      faces_("software_pd_face_detect_data",
             [this] {
               // Same frames as the other measured inputs, but asynchronous: a face result may
               // still be pending when the run starts, and FindFaceRoi waits on its fence itself.
               WindowParams window = delayed_batch_;
               window.asynchronous = true;
               return window;
             }()),
      dpm_mode_("phase_detection_dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()),
                {.skip = spec.batch_size}),
      sparse_ready_("dpm_sparse_pd_readiness", {.skip = spec.batch_size}),
      software_ready_("dpm_software_fullframe_pd_readiness", {.skip = spec.batch_size}),
      hardware_ready_("dpm_hardware_fullframe_pd_readiness", {.skip = spec.batch_size}) {
  if (is_sparse_) {
    // ProcessSparse looks at index 0 only, so further frames of a batch would go unprocessed.
    CHECK_EQ(spec.batch_size, 1) << "batch mode sparse PD is not supported";
    // The exposure inputs take part only with synchronised data. In the other case ProcessSparse
    // sends its request without any PerFrameInfo and does not miss them.
    AddGroup("sparse_pd_group", &PhaseDetectionNode::ProcessSparse, sparse_.request,
             EnabledInputs({{&sparse_.request},
                            {&sparse_raw_},
                            {&sparse_config_},
                            {&sparse_.ae_data, is_synchronised_},
                            {&sparse_.exposure_config, is_synchronised_},
                            {&sparse_.shutter, is_synchronised_},
                            {&cropped_bayer_, is_synchronised_ && spec.use_sparse_cropped_raw_input}}),
             {&sparse_pd_data_}, {.thread_config = {Priority::kHigh}}, kSparseMetric);
  } else {
    // hardware_raw_ is an extra: ProcessHardware passes the image on if there is one and does not
    // drop a frame for want of it.
    AddGroup("hardware_pd_group", &PhaseDetectionNode::ProcessHardware, hardware_.request,
             EnabledInputs({{&hardware_.request},
                            {&hardware_.ae_data},
                            {&hardware_.exposure_config},
                            {&hardware_stats_},
                            {&hardware_config_},
                            {&hardware_.shutter},
                            {&hardware_raw_, spec.use_hardware_raw_input}}),
             {&hardware_pd_data_}, {.thread_config = {Priority::kHigh}}, kHardwareMetric);
  }
  const bool has_software = !is_sparse_ && spec.enable_software_pd;
  if (has_software) {
    // The last three inputs depend on the spec. GatherSoftwareRequest accepts a frame without
    // them, so leaving them out of the group does not cost any results.
    AddGroup("software_pd_group", &PhaseDetectionNode::ProcessSoftware, software_.request,
             EnabledInputs({{&software_.request},
                            {&software_stats_},
                            {&software_config_},
                            {&software_.ae_data},
                            {&software_af_data_},
                            {&software_.exposure_config},
                            {&horizontal_raw_},
                            {&software_.shutter},
                            {&software_af_request_},
                            {&vertical_raw_, spec.input_type == kQuad},
                            {&faces_, spec.use_face_detection},
                            {&aligned_, spec.use_aligned_detection_and_segmentation}}),
             {&software_pd_data_}, {.thread_config = {Priority::kHigh}}, kSoftwareMetric);
  }
  // UpdatePowerMode reads dpm_mode_ and nothing else. The readiness ports can only influence when
  // this group runs, and they match the processing groups that were added above.
  AddGroup("dpm_group", &PhaseDetectionNode::UpdatePowerMode, dpm_mode_,
           EnabledInputs({{&dpm_mode_},
                          {&sparse_ready_, is_sparse_},
                          {&hardware_ready_, !is_sparse_},
                          {&software_ready_, has_software}}),
           {}, {});
  // With batches larger than one, dumps need force_hfr_software_pd_on as well.
  if (spec.dump_options.any() && (spec.batch_size == 1 || spec.force_hfr_software_pd_on)) AddDumpGroup();
}

PhaseDetectionNode::~PhaseDetectionNode() = default;

void PhaseDetectionNode::AddGroup(std::string_view name, Process process, const InputPort& numbering,
                                  const std::vector<InputPort*>& inputs, const std::vector<OutputPort*>& outputs,
                                  const SchedulingParams& scheduling, std::optional<uint8_t> metric) {
  AddNamedInputGroup(name, inputs, outputs, scheduling, metric);
  // Keeps the address of the numbering port, which therefore has to be a member of this node. The
  // name must equal the one registered just above, as ProcessInput searches by it.
  groups_.push_back({name, &numbering, process});
}

void PhaseDetectionNode::AddDumpGroup() {
  // The conditions mirror what DumpRawImage insists on: a shutter unless the data is
  // unsynchronised sparse, and brightness data unless it is sparse. The settings only add the
  // window to the file name, and a dump goes ahead without them.
  AddGroup("pd_raw_dump_group", &PhaseDetectionNode::DumpRawImage, dump_raw_,
           EnabledInputs({{&dump_raw_},
                          {&dump_shutter_, !is_sparse_ || is_synchronised_},
                          {&dump_ae_data_, !is_sparse_},
                          {&dump_config_, !is_sparse_ && spec_.enable_software_pd && spec_.batch_size == 1}}),
           {&dump_data_}, {.thread_config = {Priority::kHigh}});
}

StatusOr<PhaseDetectionSpec> PhaseDetectionNode::MakeControllerSpec() const {
  ASSIGN_OR_RETURN(const AutoFocusCalibration focus, controllers_.calibration_data->GetAutoFocusCalibration(),
                   *this << ": failed to get focus calibration data");
  ASSIGN_OR_RETURN(const std::vector<PdafCalibration> entries, controllers_.calibration_data->GetPdafCalibration(),
                   *this << ": failed to get pdaf calibration data");
  const rezaz_api::SensorOutput& output = spec_.sensor_mode.output;
  // Both must hold, a tele lens and this text anywhere in the sensor's name. It matters only for
  // the choice of calibration in sparse mode.
  const bool has_one_type = spec_.camera_id.GetModuleSpec().lens_type == LensType::kTele &&
                            spec_.sensor.name.find("MIRVEL") != std::string::npos;
  // A sensor that names no pipeline kind is described as interleaved, which agrees with
  // is_synchronised_ being false for it. Both image sizes come from the same output image.
  PhaseDetectionSpec spec = {
      .sensor_name = spec_.sensor.name,
      .sensor_binning_factor = spec_.sensor_mode.binning_factor,
      .sensor_output_size = output.image.size,
      .bayer_image_size = output.image.size,
      .pd_data_type = spec_.sensor.pd_pipeline_kind.value_or(kPdDataInterleaved),
      .pd_bit_depth = BitsOf(spec_.raw_format),
      .thessa_capability = spec_.thessa_capability,
      .format = spec_.sensor.pd_format,
      .focus = focus,
  };
  // Sparse data takes the kPartialPd entry, except on the cameras singled out above, which use
  // kVbin like dual and quad.
  const PdDataType type = is_sparse_ && !has_one_type ? PdDataType::kPartialPd : PdDataType::kVbin;
  ASSIGN_OR_RETURN(spec.horizontal, DescribeStream(is_sparse_ ? output.sparse_pd : output.pd, spec_.raw_format,
                                                   SelectCalibration(entries, type)));
  // Only quad has a second stream, with its own kHbin calibration. For the other types
  // spec.vertical stays as it was default-constructed.
  if (spec_.input_type == kQuad) {
    ASSIGN_OR_RETURN(spec.vertical, DescribeStream(output.vertical_pd, spec_.raw_format,
                                                   SelectCalibration(entries, PdDataType::kHbin)));
  }
  return spec;
}

Status PhaseDetectionNode::StartImpl() {
  PhaseDetectionRequirements requirements = {.camera_id = spec_.camera_id,
                                             .solution_type = ToSolutionType(spec_.input_type)};
  // Comes before the context is created, so missing calibration data or a missing image fails the
  // start without creating one.
  ASSIGN_OR_RETURN(requirements.spec, MakeControllerSpec());
  ASSIGN_OR_RETURN(context_, controllers_.phase_detection->CreateContext(requirements));
  return OkStatus();
}

Status PhaseDetectionNode::StopImpl() {
  // Lets go of the context but keeps controllers_, from which a later StartImpl can make a new
  // one.
  context_.reset();
  return OkStatus();
}

Status PhaseDetectionNode::ProcessInput(const InputFrameMap& inputs) {
  const PerfTrace trace(5, "PhaseDetectionNode::ProcessInput");
  // The result is used without a check. That rests on all groups being added through AddGroup,
  // which enters each in groups_ under the name that arrives here.
  const Group& group = *std::ranges::find(groups_, inputs.input_group_name, &Group::name);
  NodeRun run(*this, inputs, *group.numbering);
  return run.Finish((this->*group.process)(run));
}

// Collects what the algorithms need to know about one frame of the batch. Nothing comes back if
// one of the four inputs is missing or the frame was never exposed, and the handlers then drop the
// frame.
std::optional<PerFrameInfo> PhaseDetectionNode::Describe(const NodeRun& run, const FrameInputs& inputs,
                                                         int32_t index) const {
  const RequestPayload* const request = run.Get(inputs.request, index);
  const AeFrameData* const ae_data = run.Get(inputs.ae_data, index);
  const ExposureConfig* const exposure = run.Get(inputs.exposure_config, index);
  const ShutterNotification* const shutter = run.Get(inputs.shutter, index);
  if (request == nullptr || ae_data == nullptr || exposure == nullptr || shutter == nullptr) return std::nullopt;
  const std::optional<ActuatorPosition> lens_position = GetLensPosition(*shutter);
  if (!lens_position) return std::nullopt;
  // A missing brightness counts as 0. The fallback for the start of exposure is not reached,
  // because GetLensPosition has already given up on a frame without that timestamp.
  return PerFrameInfo{.frame_parameter = request->request_id(),
                      .brightness = ae_data->brightness != nullptr ? ae_data->brightness->bv : 0,
                      .scale_factor = exposure->total_gain,
                      .frame_time = Nanoseconds(exposure->exposure_time_ns),
                      .lens_position = *lens_position,
                      .metadata = request->request_metadata(),
                      .start_of_exposure = shutter->GetStartOfExposureTimestamp().value_or(0)};
}

// Where the lens had been sent when the exposure began. Nothing for a frame that was never exposed.
std::optional<ActuatorPosition> PhaseDetectionNode::GetLensPosition(const ShutterNotification& shutter) const {
  const StatusOr<int64_t> exposure = shutter.GetStartOfExposureTimestamp();
  // Nothing makes the callers give up on the frame. An empty list of records, further down, yields
  // a default position instead, and the frame is kept.
  if (!exposure.ok()) return std::nullopt;
  // Asks for the time of exposure less the shutter's optional time, which is zero if unset: an
  // exposure starting at 1000 with an optional time of 200 looks up 800. One record is enough.
  const auto records = controllers_.actuator->GetRecentSetFocusRecords(*exposure - shutter.GetOptionalTimeOrZero(),
                                                                       /*max_count=*/1);
  if (!records.empty()) return ActuatorPosition(records.back().target_position);
  LOG_EVERY_N_SEC(INFO, 1) << "PD: actuator controller returns 0 target position while 1 was retrieved";
  return ActuatorPosition();  // the lens has not moved yet
}

Status PhaseDetectionNode::ProcessSoftware(NodeRun& run) {
  // Gives at most one result per batch, from the first frame that has all it needs. If frame 0 of
  // four lacks its statistics, frame 1 is tried; once one is processed the loop ends. A batch
  // without a usable frame sends nothing and still returns OK.
  for (int32_t i = 0; i < run.batch_size(); ++i) {
    if (log_enabled_) LOG_EVERY_N_SEC(INFO, 2) << "[PD] SW IPG processing frame:" << run.frame_number(i);
    const std::optional<SoftwarePdRequest> request = GatherSoftwareRequest(run, i);
    if (!request) continue;
    // Sent only after the request is known to be complete, so no payload goes out for a frame that
    // is skipped.
    const auto payload = SendPending(run, software_pd_data_, i);
    const ProcessingMarks marks({performance_analyzer(), run.inputs().key, run.frame_number(i)}, *payload);
    // Either the three separate steps or one call that does everything. Both return their results,
    // which are put into the payload here, errors included.
    Complete(spec_.enable_zarez_pipeline ? RunSoftwareSteps(*request) : context_->ProcessDualSoftware(*request),
             *payload);
    break;
  }
  return OkStatus();
}

std::optional<SoftwarePdRequest> PhaseDetectionNode::GatherSoftwareRequest(const NodeRun& run, int32_t index) const {
  // Built on first use and shared by all nodes and runs, which works because it is const.
  static const auto default_config = std::make_shared<const SwPdafSettings>(SwPdafSettings{.rois = {kDefaultWindow}});
  std::optional<PerFrameInfo> info = Describe(run, software_, index);
  const AfFrameData* const af_data = run.Get(software_af_data_, index);
  const AfRequest* const af_request = run.Get(software_af_request_, index);
  // Images, settings and statistics are held as shared pointers, so the request does not depend on
  // the run to keep them. When the default is forced, the settings that arrive on the port are
  // ignored.
  SoftwarePdRequest request = {
      .frame_number = run.frame_number(index),
      .images = {.horizontal = run.GetShared(horizontal_raw_, index), .vertical = run.GetShared(vertical_raw_, index)},
      .config = force_default_config_ ? default_config : run.GetShared(software_config_, index),
      .stats = run.GetShared(software_stats_, index)};
  // The vertical image is not among the conditions, since only quad has one.
  if (!info || af_data == nullptr || af_request == nullptr || request.images.horizontal == nullptr ||
      request.config == nullptr || request.stats == nullptr) {
    return std::nullopt;
  }
  request.images.start_of_exposure = info->start_of_exposure;
  // No null check is needed for the shutter, nor for ae_data below: info is set only if Describe
  // found both for this very frame.
  request.images.vsync_offset = run.Get(software_.shutter, index)->GetOptionalTimeOrZero();

  if (const AeFrameData* const ae_data = run.Get(software_.ae_data, index); ae_data->algo_result != nullptr)
    info->second_ae_value = ae_data->algo_result->second_ae_value;
  if (af_data->metadata != nullptr)
    info->af_state = af_data->metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AF_STATE).value_or(0);
  if (af_request->multicam_state) info->selection_value = af_request->multicam_state->zoom_ratio;
  // The larger of the two wins: a zoom ratio of 2.0 and a tag of 3.5 give 3.5, while a missing tag
  // counts as 0 and leaves 2.0.
  if (info->metadata != nullptr)
    info->selection_value =
        std::max(info->selection_value, info->metadata->GetFirst<float>(tags::kRoiScale).value_or(0));
  // May block on the faces' fence, so it runs only when the settings ask for it and after
  // incomplete frames have been turned away.
  if (request.config->enable_roi_override) info->roi_override = FindFaceRoi(run, *request.config, index);
  if (const AlignedDetectionAndSegmentation* const aligned = run.Get(aligned_, index)) {
    info->person_probability_mask = aligned->person_probability_mask;
    info->class_mask = aligned->class_mask;
    info->class_probability_mask = aligned->class_probability_mask;
  }
  // Moved last, because the steps above are still filling it in.
  request.info = *std::move(info);
  return request;
}

// The largest face, in as many cells as the configured window has.
std::optional<PdafRoi> PhaseDetectionNode::FindFaceRoi(const NodeRun& run, const SwPdafSettings& config,
                                                       int32_t index) const {
  const rezaz_api::FaceDetectData* const detection = run.Get(faces_, index);
  const PdafRoi* const window = FindWindow(&config);
  if (detection == nullptr || window == nullptr) return std::nullopt;
  // A result that is late or failed is not an error for the frame: without a face window,
  // roi_override stays empty and processing continues.
  if (const Status status = Fence::WaitWithTimeout(detection->GetFence(), Stretched(kFaceDetectionLimit));
      !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Timeout waiting for face detection result in final software PD processing; status:"
                                << status;
    return std::nullopt;
  }
  const std::vector<rezaz_api::DetectedFace>& faces = detection->face_data();
  // Guards what follows: max_element must not be dereferenced for an empty list, and the grid's
  // sides are used as divisors.
  if (faces.empty() || window->grid_width < 1 || window->grid_height < 1) return std::nullopt;
  const auto area = [](const rezaz_api::DetectedFace& face) {
    const RectF& box = face.rectangle;
    return (box.right() - box.left()) * (box.bottom() - box.top());
  };
  // Of several faces with equal area the first is taken.
  const RectF& box = std::ranges::max_element(faces, {}, area)->rectangle;
  // Starts from a copy of the window to keep its grid, then spreads the face over it. A face 600
  // wide and 400 high on a grid of 3 by 2 gets cells of 200 by 200, starting at the face's left
  // top corner. The box is used as it stands, without scaling, and values beyond the range of
  // int32_t are clamped.
  PdafRoi roi = *window;
  roi.cell_width = SaturatingCast<int32_t>((box.right() - box.left()) / roi.grid_width);
  roi.cell_height = SaturatingCast<int32_t>((box.bottom() - box.top()) / roi.grid_height);
  roi.start_x = SaturatingCast<int32_t>(box.left());
  roi.start_y = SaturatingCast<int32_t>(box.top());
  roi.type = rezaz_api::PdafRoiType::kFace;
  return roi;
}

// Each step feeds the next, and the first failure ends the chain; the caller turns the returned
// error into a failed payload.
PdResultsOr PhaseDetectionNode::RunSoftwareSteps(const SoftwarePdRequest& request) {
  // Taken from the image itself, not from the shutter as in PerFrameInfo. It may be unset, and the
  // last step then gets no image time.
  const auto& exposure = request.images.horizontal->GetSideband().start_of_exposure;
  const std::optional<int64_t> image_time =
      exposure != nullptr && exposure->IsSet() ? std::optional(exposure->value()) : std::nullopt;
  ASSIGN_OR_RETURN(const auto algorithm, context_->SelectAlgorithm(request.info.selection_value));
  ASSIGN_OR_RETURN(const auto stats,
                   context_->ProcessSoftwareRoiResult(algorithm, request.images, *request.config, request.info));
  return context_->PostProcessSoftwareRoiResult(*stats, *request.config, request.info, image_time);
}

Status PhaseDetectionNode::ProcessHardware(NodeRun& run) {
  // Follows the same rule as ProcessSoftware: the first complete frame of the batch is processed
  // and the rest are left alone.
  for (int32_t i = 0; i < run.batch_size(); ++i) {
    if (log_enabled_) LOG_EVERY_N_SEC(INFO, 2) << "[PD] HW IPG processing frame:" << run.frame_number(i);
    std::optional<PerFrameInfo> info = Describe(run, hardware_, i);
    HardwarePdSettings settings = {.frame_number = run.frame_number(i),
                                   .config = run.GetShared(hardware_config_, i),
                                   .stats = run.GetShared(hardware_stats_, i),
                                   .raw_image = run.GetShared(hardware_raw_, i)};
    // A missing raw image is accepted; settings, statistics and the frame's description are not
    // optional.
    if (!info || settings.config == nullptr || settings.stats == nullptr) continue;
    settings.info = *std::move(info);
    const auto payload = SendPending(run, hardware_pd_data_, i);
    const ProcessingMarks marks({performance_analyzer(), run.inputs().key, run.frame_number(i)}, *payload);
    if (spec_.enable_zarez_pipeline) {
      Complete(RunHardwareSteps(settings), *payload);
    } else {
      // The context receives the payload itself here, so completing it is left to the context and
      // Complete is not called.
      context_->ProcessDualHardware({&settings, 1}, {&payload, 1});
    }
    break;
  }
  return OkStatus();
}

PdResultsOr PhaseDetectionNode::RunHardwareSteps(const HardwarePdSettings& settings) {
  // Binds by position, so the names must stay in the order in which HardwarePdSettings declares
  // its members.
  const auto& [frame_number, info, config, stats, raw_image] = settings;
  ASSIGN_OR_RETURN(PdRoiPipeline::FullFrameResult frame, context_->ProcessHardwareFullFrameStats(*stats, *config, info),
                   "Processor failure for hardware pd full frame stats");
  // Needs the context that the full-frame step produced, which fixes the order of the two.
  ASSIGN_OR_RETURN(PdRoiPipeline::RoiResult rois,
                   context_->ProcessHardwareRoiResults(*stats, frame.context, *config, info, raw_image),
                   "Processor failure for hardware pd roi results");
  // The grid comes from the full-frame step, the windows and debug text from the second one. There
  // is no second grid, hence the null.
  return PdafStatsResults::Create(std::move(frame.results), nullptr, std::move(rois.windows), {},
                                  std::move(rois.debug_text), /*roi_source=*/0, rois.value_1, rois.value_2);
}

Status PhaseDetectionNode::ProcessSparse(NodeRun& run) {
  if (log_enabled_) LOG_EVERY_N_SEC(INFO, 2) << "[PD] Sparse IPG processing frame:" << run.frame_number();
  SparsePdRequest request = {.frame_number = run.frame_number(),
                             .raw_image = run.GetShared(sparse_raw_),
                             .cropped_bayer_image = run.GetShared(cropped_bayer_),
                             .config = run.GetShared(sparse_config_)};
  // Stays empty for unsynchronised data, whose exposure inputs are not part of the group.
  if (is_synchronised_) request.info = Describe(run, sparse_, 0);
  // The comparison turns away a synchronised frame that Describe could not describe, and lets an
  // unsynchronised one pass without info. The cropped image may be missing in either case.
  if (request.raw_image == nullptr || request.config == nullptr || request.info.has_value() != is_synchronised_)
    return OkStatus();
  const auto payload = SendPending(run, sparse_pd_data_, 0);
  // The bypass sits behind the checks, so it answers the same frames as real processing would. It
  // returns before the marks are made and does not touch the context.
  if (bypass_sparse_pd_) {
    Complete(MakeInFocusResults(), *payload);
    return OkStatus();
  }
  const ProcessingMarks marks({performance_analyzer(), run.inputs().key, run.frame_number()}, *payload);
  // As with ProcessDualHardware, the context completes the payload, so no result is handled here.
  context_->ProcessSparse({&request, 1}, {&payload, 1});
  return OkStatus();
}

Status PhaseDetectionNode::UpdatePowerMode(NodeRun& run) {
  // Standby is the only mode acted on; for others this run has no effect. The frame is
  // dereferenced directly because this port is the one the run is numbered by.
  if (GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) FlushInputPortsForStandby();
  return OkStatus();
}

// The name of the file says what belongs to the image.
Status PhaseDetectionNode::DumpRawImage(NodeRun& run) {
  const std::shared_ptr<Image> image = run.GetShared(dump_raw_);
  // The group is added if any dump option is set, so the option for raw images has to be checked
  // again.
  if (!spec_.dump_options.pd_raw || image == nullptr) return OkStatus();
  std::string name = fmt::format("{:s}_pd_{:d}_FID{}", is_sparse_ ? "sparse" : "horizontal", GetCurrentTimeNanos(),
                                 run.frame_number());
  // Stays 0 for unsynchronised sparse data, which has no shutter to look the position up with; the
  // name then says "_VCM0.00".
  float lens_position = 0;
  if (!is_sparse_ || is_synchronised_) {
    const ShutterNotification* const shutter = run.Get(dump_shutter_);
    const std::optional<ActuatorPosition> position =
        shutter != nullptr ? GetLensPosition(*shutter) : std::optional<ActuatorPosition>();
    // Where a position is expected, a frame without one is not dumped at all, so no file carries a
    // made-up 0.
    if (!position) return OkStatus();
    lens_position = position->value;
  }
  name += fmt::format("_VCM{:.2f}", lens_position);
  if (!is_sparse_) {
    const AeFrameData* const ae_data = run.Get(dump_ae_data_);
    if (ae_data == nullptr) return OkStatus();
    name += fmt::format("_FP{}_LU{:.2f}", PerFrameInfo().real_time_fps,
                        ae_data->brightness != nullptr ? ae_data->brightness->bv : 0);
  }
  ASSIGN_OR_RETURN(const ImageFormat::Component raw,
                   image->format().GetComponentFor(ImageFormat::ComponentContent::kRaw));
  name += fmt::format("_W{}_H{}_STRIDE{}", image->GetWidth(), image->GetHeight(), raw.row_stride_bytes);
  // Follows the choice in GatherSoftwareRequest, so the name shows the window that the software
  // step starts from. A face window is not reflected.
  const PdafRoi* const window = force_default_config_ ? &kDefaultWindow : FindWindow(run.Get(dump_config_));
  // The sparse check is needed as well: with the default forced, window is set for sparse data
  // too.
  if (window != nullptr && !is_sparse_) {
    const Size sensor = spec_.sensor_mode.output.image.size;
    const auto share = [](int32_t position, int32_t length) { return static_cast<float>(position) / length; };
    // Edges as shares of the sensor's output size. On 4032 by 3024, kDefaultWindow runs from 1344
    // / 4032 to 2688 / 4032 and from 1008 / 3024 to 2016 / 3024, which gives
    // "_RL0.33_RR0.67_RT0.33_RB0.67". The cast to float in share comes before the division, as
    // integers would give 0.
    name += fmt::format("_RL{:.2f}_RR{:.2f}_RT{:.2f}_RB{:.2f}", share(window->start_x, sensor.width),
                        share(window->start_x + window->cell_width * window->grid_width, sensor.width),
                        share(window->start_y, sensor.height),
                        share(window->start_y + window->cell_height * window->grid_height, sensor.height));
  }
  CamDataDump dump;
  // The dump takes the shared pointer, not a copy of the pixels.
  dump.image_dumps.push_back({name + ".raw", image, /*detailed_name=*/false});
  run.Send(dump_data_, std::move(dump));
  return OkStatus();
}

}  // namespace rezaz
