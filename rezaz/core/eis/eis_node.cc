#include "rezaz/core/eis/eis_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/eis/eis_static_info.h"
#include "rezaz/core/motion_inputs/af_fields.h"
#include "rezaz/core/motion_inputs/camera_role.h"
#include "rezaz/core/motion_inputs/lens_positions.h"
#include "rezaz/core/motion_inputs/query_results.h"
#include "rezaz/utils/crop_exposure.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using enum MulticamRole;

constexpr Property<bool> kAccelerometer{"vendor.camera.debug.eis_accelerometer_data_enabled", false,
                                        "stabilisation gets the accelerometer's samples"};

constexpr std::string_view kSampleQueryGroup = "sample_query_group";
constexpr std::string_view kPreviewGroup = "preview_group";
constexpr std::string_view kVideoGroup = "video_group";

// More frames between their preview and their video than any look-ahead needs.
constexpr size_t kMaxWaitingResults = 100;

// From this chip on the lens is read while the whole frame is exposed, not only what the picture shows of it.
constexpr ChipRevision kWholeFrameReadoutRevision{11};

MetadataAccessList ReadTags() {
  return MetadataAccessList({ANDROID_CONTROL_AF_STATE, ANDROID_SCALER_CROP_REGION,
                             ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, tags::kMulticamState, tags::kGlidderMode});
}

bool IsLead(const std::optional<MulticamState>& state) {
  return !state || state->lead_camera_id == state->current_camera_id;
}

template <typename Packet>
std::optional<Duration> FindSamplingPeriod(const std::shared_ptr<MotionSensorContext<Packet>>& context) {
  if (context == nullptr) return std::nullopt;
  const StatusOr<Duration> period = context->GetSamplingPeriod();
  return period.ok() ? std::optional(*period) : std::nullopt;
}

std::optional<AllocationSpec> FindForegroundMaskSpec(const EisController& controller, const EisNodeSpec& spec) {
  if (!spec.enable_foreground_mask || !spec.has_segmentation_input) return std::nullopt;
  const StatusOr<AllocationSpec> mask = controller.GetForegroundMaskAllocationSpec();
  if (mask.ok()) return *mask;
  LOG(ERROR) << "Failed to retrieve foreground mask allocation spec. Foreground mask pipeline will be ignored. "
             << mask.status();
  return std::nullopt;
}

// What the controller has left pending stays so. The first signal of a fence counts.
void SignalRest(const Status& outcome, const EisControllerOutput& output) {
  const Status rest = outcome.ok() ? CancelledError("Stabilisation has nothing for this frame") : outcome;
  if (output.warp_mesh != nullptr) output.warp_mesh->Signal(rest);
  if (output.video_gmv != nullptr) output.video_gmv->Signal(rest);
  if (output.foreground_mask != nullptr) output.foreground_mask->SignalFences(rest);
}

}  // namespace

StatusOr<std::shared_ptr<EisNode>> EisNode::Make(std::string_view name, const DeviceContext& device_context,
                                                 const EisNodeSpec& spec, std::shared_ptr<Allocator> allocator,
                                                 std::shared_ptr<Allocator> foreground_mask_allocator) {
  const PerfTrace trace(0, "EisNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.eis, device_context.GetController<EisController>(), "Failed to get EisController");
  if (spec.has_ois_input) {
    ASSIGN_OR_RETURN(controllers.ois, device_context.GetController<OisController>(spec.camera_id));
  }
  ASSIGN_OR_RETURN(controllers.calibration_data,
                   device_context.GetController<CalibrationDataController>(spec.camera_id),
                   name << ": failed to get CalibrationDataController for camera_id("
                        << CameraIdToString(spec.camera_id) << ") from device_context.");
  ASSIGN_OR_RETURN(controllers.throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController");
  ASSIGN_OR_RETURN(controllers.motion_sensor, device_context.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorControllerProxy");
  ASSIGN_OR_RETURN(controllers.multicam, device_context.GetController<MulticamController>(),
                   name << " failed to get MulticamController");
  if (spec.has_af_input) {
    controllers.actuator = device_context.GetController<ActuatorController>(spec.camera_id).value_or(nullptr);
  }
  return std::make_shared<EisNode>(name, std::move(controllers), spec, std::move(allocator),
                                   std::move(foreground_mask_allocator));
}

EisNode::EisNode(std::string_view name, Controllers controllers, const EisNodeSpec& spec,
                 std::shared_ptr<Allocator> allocator, std::shared_ptr<Allocator> foreground_mask_allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      spec_(spec),
      controllers_(std::move(controllers)),
      foreground_mask_allocator_(std::move(foreground_mask_allocator)),
      camera_number_(NumberOf(spec.camera_id)),
      has_accelerometer_(kAccelerometer.Get() && controllers_.motion_sensor->IsAccelerometerSupported()),
      lookahead_(spec.video_stream_id ? GetEisLookahead(*controllers_.eis, spec.frame_rate) : ZeroDuration()),
      mesh_size_(controllers_.eis->GetWarpMeshSize()),
      foreground_mask_spec_(FindForegroundMaskSpec(*controllers_.eis, spec)),
      query_power_mode_(spec.camera_id, controllers_.throttle),
      preview_power_mode_(spec.camera_id, controllers_.throttle),
      sample_query_request_("sample_query_request", ReadTags()),
      preview_request_("preview_request", ReadTags()),
      scaled_yuv_image_(MakeCameraPort<Image>(spec.multicam_routing_enabled, "scaled_yuv_image")),
      raw_to_yuv_crop_(MakeCameraPort<NormalizedCrop>(spec.multicam_routing_enabled, "raw_to_yuv_crop")),
      af_data_(MakeCameraPort<AfFrameData>(spec.multicam_routing_enabled, "af_data")),
      actuator_input_(
          MakeCameraPort<ActuatorReadoutPacket>(spec.multicam_routing_enabled, "actuator_readout_packet_input")),
      ois_input_(MakeCameraPort<OisSamplePacket>(spec.multicam_routing_enabled, "ois_sample_packet_input")),
      multicam_data_input_(MakeMulticamInputPort<RoutedCamera>("multicam_data")),
      video_request_("video_request", ReadTags()) {
  const bool routed = spec.multicam_routing_enabled;
  // A camera of a logical camera may be accompanied by one that has what it lacks itself.
  const bool has_ois = spec.has_ois_input || routed;
  const bool has_af = spec.has_af_input || routed;
  const bool has_mask = foreground_mask_spec_.has_value();
  AddNamedInputGroup(kSampleQueryGroup,
                     EnabledInputs({{&sample_query_request_},
                                    {&dpm_mode_for_sample_query_},
                                    {&sensor_properties_for_sample_query_},
                                    {&shutter_notification_for_sample_query_},
                                    {&last_sample_timestamp_input_},
                                    {&input_from_lead_to_lead_, routed}}),
                     EnabledOutputs({{&gyro_output_},
                                     {&gyro_lookahead_output_},
                                     {&accel_output_, has_accelerometer_},
                                     {&ois_output_, spec.has_ois_input},
                                     {&actuator_output_, spec.has_af_input},
                                     {&multicam_data_output_, routed}}));
  AddNamedInputGroup(kPreviewGroup,
                     EnabledInputs({{&preview_request_},
                                    {&dpm_mode_for_preview_},
                                    {&sensor_properties_for_preview_},
                                    {&shutter_notification_for_preview_},
                                    {&gyro_input_},
                                    {&accel_input_, has_accelerometer_},
                                    {&elp_summary_, spec.has_af_input},
                                    {&align_map_, spec.has_align_map_input},
                                    {&segmentation_mask_, spec.has_segmentation_input},
                                    {&hdr_weight_map_, spec.has_hdr_weight_map_input},
                                    {&scaled_yuv_image_},
                                    {&raw_to_yuv_crop_},
                                    {&af_data_, has_af},
                                    {&actuator_input_, has_af},
                                    {&ois_input_, has_ois},
                                    {&multicam_data_input_, routed}}),
                     EnabledOutputs({{&preview_warp_mesh_},
                                     {&eis_result_output_},
                                     {&semifinished_mask_output_, has_mask},
                                     {&preview_dump_data_, spec.data_dump_enabled},
                                     {&last_sample_timestamp_output_},
                                     {&output_from_lead_to_lead_, routed}}));
  AddNamedInputGroup(kVideoGroup,
                     EnabledInputs({{&video_request_},
                                    {&gyro_lookahead_input_},
                                    {&eis_result_input_},
                                    {&align_stats_, spec.has_align_stats_input},
                                    {&semifinished_mask_input_, has_mask}}),
                     EnabledOutputs({{&video_warp_mesh_},
                                     {&video_gmv_, spec.has_align_stats_input},
                                     {&final_mask_output_, has_mask},
                                     {&video_dump_data_, spec.data_dump_enabled}}));
}

EisNode::~EisNode() = default;

Status EisNode::StartImpl() {
  ASSIGN_OR_RETURN(auto lens_distortion, controllers_.calibration_data->GetLensDistortionCalibration(),
                   *this << ": failed to get lens distortion calibration data");
  if (!frame_size_.HasValue()) return FailedPreconditionError("Frame size deferrable unset");
  if (has_accelerometer_) {
    ASSIGN_OR_RETURN(accelerometer_context_, controllers_.motion_sensor->GetAccelerometerContext());
  }
  ASSIGN_OR_RETURN(gyro_context_, controllers_.motion_sensor->GetGyroContext());
  if (const int32_t delay = kGyroSampleArrivalDelayMs.Get(); delay > 0)
    gyro_context_->SetAsyncQueryTimeout(Milliseconds(delay));
  ASSIGN_OR_RETURN(context_,
                   controllers_.eis->CreateContext({.camera_id = spec_.camera_id,
                                                    .logical_camera_id = spec_.logical_camera_id,
                                                    .input_frame_size = frame_size_.Get(),
                                                    .active_array_size = spec_.active_array_size,
                                                    .sensor_mode_crop = spec_.sensor_mode_crop,
                                                    .binning_factor = spec_.binning_factor,
                                                    .focal_length_mm = spec_.focal_length_mm,
                                                    .sensor_width_mm = spec_.sensor_width_mm,
                                                    .lens_distortion = std::move(lens_distortion),
                                                    .eis_mode = spec_.eis_mode,
                                                    .video_size = spec_.video_size,
                                                    .crop_margin = spec_.crop_margin,
                                                    .max_frame_rate = spec_.frame_rate.max,
                                                    .fluxscope_enabled = spec_.num_cameras > 1,
                                                    .foreground_mask_enabled = foreground_mask_spec_.has_value(),
                                                    .mesh_size = mesh_size_,
                                                    .lens_position_scale = spec_.lens_position_scale,
                                                    .has_accelerometer = has_accelerometer_,
                                                    .multicam_sync_enabled = spec_.multicam_sync_enabled,
                                                    .num_cameras = spec_.num_cameras,
                                                    .multicam_controller = controllers_.multicam}));
  if (spec_.has_ois_input) {
    ASSIGN_OR_RETURN(ois_context_, controllers_.ois->PowerUp({.camera_id = spec_.camera_id, .power_up = false}));
  }
  return OkStatus();
}

Status EisNode::StopImpl() {
  ois_context_.reset();
  gyro_context_.reset();
  accelerometer_context_.reset();
  context_.reset();
  lens_queries_.Reset();
  query_power_mode_.Reset();
  preview_power_mode_.Reset();
  is_gyro_awake_ = is_accelerometer_awake_ = false;
  const auto results = [this] {
    const MutexLock lock(mutex_);
    return std::exchange(eis_results_, {});
  }();
  for (const auto& [frame, result] : results) result->kernel_fence.Signal(CancelledError("Stopped"));
  return OkStatus();
}

Status EisNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kSampleQueryGroup) {
    NodeRun run(*this, inputs, sample_query_request_);
    return run.Finish(Query(run));
  }
  if (inputs.input_group_name == kVideoGroup) {
    NodeRun run(*this, inputs, video_request_);
    return run.Finish(ProcessVideo(run));
  }
  NodeRun run(*this, inputs, preview_request_);
  const Status status = ProcessPreview(run);
  // The next query continues where this frame's samples ended, so it waits for these also when there was no mesh.
  run.Send(last_sample_timestamp_output_, EisPreviewDone());
  run.Send(output_from_lead_to_lead_, EisPreviewDone());
  return run.Finish(status);
}

RoutedCamera EisNode::DescribeThisCamera(const RequestPayload& request) const {
  return {.camera_id = spec_.camera_id,
          .active_array_size = spec_.active_array_size,
          .sensor_mode_crop = spec_.sensor_mode_crop,
          .ois_unit = spec_.ois_unit,
          .actuator = controllers_.actuator,
          .crop_region = GetRequestedCrop(*request.request_metadata())};
}

Status EisNode::Query(NodeRun& run) {
  const PowerMode power_mode = query_power_mode_.Update(*run.GetFrame(dpm_mode_for_sample_query_));
  const RequestPayload* const request = run.Get(sample_query_request_);
  if (power_mode == PowerMode::kStandby || request == nullptr) return OkStatus();
  if (spec_.multicam_routing_enabled) {
    RoutedCamera camera = DescribeThisCamera(*request);
    camera.is_bypassed = query_power_mode_.IsBypassed(ThrottleFeature::kMurlaneMulticamSync, run.frame_number());
    run.Send(multicam_data_output_, std::move(camera));
  }
  const ShutterNotification* const shutter = run.Get(shutter_notification_for_sample_query_);
  const SensorProperties* const sensor = run.Get(sensor_properties_for_sample_query_);
  const StatusOr<ExposureSet<int64_t>> starts =
      shutter != nullptr ? shutter->GetStartOfExposureTimestamps() : UnavailableError("no shutter notification");
  if (!starts.ok() || sensor == nullptr) return OkStatus();  // the frame was lost

  const std::optional<MulticamState> state = FindMulticamState(*request);
  if (!state || !IsFollower(*state, camera_number_)) QueryPhone(run, starts->GetFirstExposure(), *sensor);
  QueryLens(run, starts->size() > 1 ? starts->GetLastExposure() : starts->GetFirstExposure(), *sensor);
  return OkStatus();
}

void EisNode::QueryPhone(NodeRun& run, int64_t start_of_exposure, const SensorProperties& sensor) {
  const EisSampleWindows windows =
      context_->GetSampleQueryWindows({start_of_exposure, sensor.exposure_time, sensor.rolling_shutter_skew},
                                      FindSamplingPeriod(gyro_context_), FindSamplingPeriod(accelerometer_context_));
  if (windows.accelerometer && accelerometer_context_ != nullptr) {
    const auto [start, end] = *windows.accelerometer;
    run.Send(accel_output_, accelerometer_context_->QuerySamplePacket(start, end));
  }
  if (!windows.gyro) return;
  const auto [start, end] = *windows.gyro;
  run.Send(gyro_output_, gyro_context_->QuerySamplePacket(start, end));
  if (lookahead_ <= ZeroDuration()) return;
  // The video waits for this answer, and so until the movement after the frame is known. Its samples are not read.
  const int64_t later = end + ToInt64Nanoseconds(lookahead_);
  run.Send(gyro_lookahead_output_, gyro_context_->QuerySamplePacket(later, later));
}

void EisNode::QueryLens(NodeRun& run, int64_t start_of_exposure, const SensorProperties& sensor) {
  const int64_t exposure = ToInt64Nanoseconds(sensor.exposure_time);
  const int64_t skew = ToInt64Nanoseconds(sensor.rolling_shutter_skew);
  const CropExposure crop = GetCropExposure(start_of_exposure, sensor.exposure_time, sensor.rolling_shutter_skew,
                                            spec_.sensor_mode_crop.height(), spec_.active_array_size.height);
  const int64_t end = controllers_.eis->UsesCropWindowSampleInterval()
                          ? crop.start + exposure + crop.skew
                          : start_of_exposure + exposure + ToInt64Nanoseconds(sensor.frame_duration);
  const bool whole_frame = kChipRevision >= kWholeFrameReadoutRevision;
  lens_queries_.Ask(run, {controllers_.actuator.get(), ois_context_.get(), actuator_output_, ois_output_},
                    whole_frame ? SamplingInterval{start_of_exposure, start_of_exposure + exposure + skew}
                                : SamplingInterval{crop.middle, end},
                    {crop.middle, end});
}

Status EisNode::ProcessPreview(NodeRun& run) {
  if (preview_power_mode_.Update(*run.GetFrame(dpm_mode_for_preview_)) == PowerMode::kStandby) return OkStatus();
  const RequestPayload* const request = run.Get(preview_request_);
  if (request == nullptr) return OkStatus();
  const CameraMetadata& settings = *request->request_metadata();
  const std::optional<MulticamState> state = FindMulticamState(*request);
  const bool routed = spec_.multicam_routing_enabled;
  const bool is_lead = IsLead(state);

  EisControllerInput input = {
      .request_id = request->request_id(),
      .physical_camera_id = camera_number_,
      .request_metadata = request->request_metadata(),
      .performance_analyzer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number()),
      .has_tracked_stream =
          spec_.video_stream_id && request->requested_output_streams().contains(*spec_.video_stream_id),
      .is_multicam = routed,
      .multicam_sync_bypassed =
          preview_power_mode_.IsBypassed(ThrottleFeature::kMurlaneMulticamSync, run.frame_number(), &settings)};
  // The samples of the phone's movement come with the lead's frame.
  if (is_lead || !routed) AddScene(run, input);
  const RoutedCamera camera = DescribeThisCamera(*request);
  AddPicture(run, is_lead ? kLeader : kFollower, camera, input);
  // Where a routed camera follows, the lead's record has its focus.
  Status status = is_lead || !routed ? AddFocus(run, kLeader, camera, input) : OkStatus();
  if (status.ok() && is_lead) status = AddElpSummary(run, input);
  if (routed && is_lead && state && state->num_active_cameras >= 2) AddFollower(run, input);
  const bool is_exposed = input.start_of_exposure.has_value() || (routed && !is_lead);
  if (status.ok() && is_exposed) return RunPreview(run, input);

  // The algorithm and the companions of this camera must not wait for it. The video can do without the preview.
  KeepResult(run.frame_number(), std::make_shared<EisResult>());
  input.is_frame_dropped = true;
  context_->Process(*GetAllocator(), input, {}).IgnoreError();
  return status;
}

void EisNode::AddScene(const NodeRun& run, EisControllerInput& input) {
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_for_preview_)) {
    const auto starts = shutter->GetStartOfExposureTimestamps();
    if (starts.ok()) input.start_of_exposure = starts->GetFirstExposure();
  }
  if (const SensorProperties* const sensor = run.Get(sensor_properties_for_preview_)) {
    input.exposure_time = sensor->exposure_time;
    input.rolling_shutter_skew = sensor->rolling_shutter_skew;
    input.frame_duration = sensor->frame_duration;
    input.sync_lag = sensor->sync_difference;
  }
  input.gyro_sample_packet = FindPacket(run.Get(gyro_input_), is_gyro_awake_);
  input.accel_sample_packet = FindPacket(run.Get(accel_input_), is_accelerometer_awake_);
  input.align_map = run.GetShared(align_map_);
  input.segmentation_mask = run.GetShared(segmentation_mask_);
  input.hdr_weight_map = run.GetShared(hdr_weight_map_);
}

void EisNode::AddPicture(const NodeRun& run, MulticamRole role, const RoutedCamera& camera, EisControllerInput& input) {
  CameraCrops& crops =
      crops_.try_emplace(NumberOf(camera.camera_id), camera.active_array_size, camera.sensor_mode_crop).first->second;
  input.scaled_yuv_image = GetOf<Image>(role, scaled_yuv_image_, run);
  crops.UpdateImage(input.scaled_yuv_image.get());
  crops.UpdateRawToYuv(GetOf<NormalizedCrop>(role, raw_to_yuv_crop_, run).get());
  input.scaled_yuv_crop = crops.image();
  input.raw_to_yuv_crop = crops.raw_to_yuv();
  input.scaler_crop_region = crops.ClipToPicture(camera.crop_region);

  input.ois_sample_packet = GetOf<OisSamplePacket>(role, ois_input_, run);
  if (input.ois_sample_packet != nullptr) input.ois_camera_value = camera.ois_unit;
}

// A lens whose position is not known is no failure; one whose position makes no sense is.
Status EisNode::AddFocus(const NodeRun& run, MulticamRole role, const RoutedCamera& camera,
                         EisControllerInput& input) const {
  if (const auto focus = GetOf<AfFrameData>(role, af_data_, run)) {
    const AfFields fields = ReadAfFields(*focus);
    input.af_value = fields.focus_distance;
    input.af_state = fields.af_state;
  }
  const auto readout = GetOf<ActuatorReadoutPacket>(role, actuator_input_, run);
  if (readout == nullptr || readout->readout_samples.empty() || camera.actuator == nullptr) return OkStatus();
  RETURN_IF_ERROR(
      FillLensReadout(camera.actuator.get(), readout.get(), NumberOf(camera.camera_id), input.lens_positions));
  if (controllers_.eis->SupportsLensPositionInput() && input.start_of_exposure && input.exposure_time) {
    const int64_t start = *input.start_of_exposure;
    const int64_t end = start + ToInt64Nanoseconds(*input.exposure_time + *input.rolling_shutter_skew);
    float& first = input.lens_positions->positions.front().position;
    first = GetMeanLensPosition(*input.lens_positions, start, end).value_or(first);
  }
  return OkStatus();
}

Status EisNode::AddElpSummary(const NodeRun& run, EisControllerInput& input) const {
  const ElpSummary* const summary = run.Get(elp_summary_);
  if (summary == nullptr || controllers_.actuator == nullptr) return OkStatus();
  for (const ElpEntry& entry : *summary) {
    ASSIGN_OR_RETURN(const RawFocusTarget position,
                     controllers_.actuator->ConvertFocusRequest({.camera_id = camera_number_,
                                                                 .code = static_cast<int32_t>(entry.actuator_position),
                                                                 .unit = kFocusUnitRaw}));
    input.elp_keys.push_back(static_cast<int32_t>(entry.key));
    input.elp_lens_positions.push_back(position);
  }
  return OkStatus();
}

// What is missing of the follower costs only the smooth change to it.
void EisNode::AddFollower(const NodeRun& run, EisControllerInput& input) {
  const auto camera = GetOf<RoutedCamera>(kFollower, multicam_data_input_, run);
  if (camera == nullptr) return;
  const auto follower =
      std::make_shared<EisControllerInput>(EisControllerInput{.request_id = input.request_id,
                                                              .physical_camera_id = NumberOf(camera->camera_id),
                                                              .request_metadata = input.request_metadata,
                                                              .is_multicam = true,
                                                              .multicam_sync_bypassed = camera->is_bypassed});
  AddPicture(run, kFollower, *camera, *follower);
  if (const Status status = AddFocus(run, kFollower, *camera, *follower); !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 5) << *this << ": failed to process follower actuator packet frame: " << status;
  }
  input.follower_input = follower;
}

Status EisNode::RunPreview(NodeRun& run, const EisControllerInput& input) {
  const EisControllerOutput output = {
      .warp_mesh = std::make_shared<WarpMesh>(mesh_size_),
      .eis_result = MakeResult(run, input),
      .foreground_mask = AllocateForegroundMask(input),
      .dump_data = spec_.data_dump_enabled ? std::make_shared<CamDataDump>() : nullptr,
  };
  KeepResult(run.frame_number(), output.eis_result);
  // Consumers wait for the fences, not for this call.
  run.Send(semifinished_mask_output_, output.foreground_mask);
  run.Send(eis_result_output_, output.eis_result);
  run.Send(preview_warp_mesh_, output.warp_mesh);
  const Status status = context_->Process(*GetAllocator(), input, output);
  SignalRest(status, output);
  output.eis_result->result_fence.Signal(status);
  run.Send(preview_dump_data_, output.dump_data);
  return status;
}

std::shared_ptr<EisResult> EisNode::MakeResult(const NodeRun& run, const EisControllerInput& input) const {
  auto result = std::make_shared<EisResult>();
  result->result_metadata_enabled = spec_.result_metadata_enabled;
  result->af_result_metadata_enabled = spec_.af_result_metadata_enabled;
  const float position = input.lens_positions ? input.lens_positions->positions.front().position : 0;
  result->lens_position = static_cast<int32_t>(position * static_cast<float>(spec_.lens_position_scale));
  const auto focus = input.af_value ? GetOf<AfFrameData>(kLeader, af_data_, run) : nullptr;
  if (focus != nullptr) {
    if (const auto range = ReadAfFields(*focus).object_distance_range) result->af_values = {(*range)[1], (*range)[2]};
  }
  return result;
}

// Null when there is none, or no memory for it.
std::shared_ptr<Image> EisNode::AllocateForegroundMask(const EisControllerInput& input) const {
  if (!foreground_mask_spec_ || input.segmentation_mask == nullptr) return nullptr;
  const PerfTrace trace(5, "AllocateForegroundMask");
  const auto timer = input.performance_analyzer->StartScopedTimer("allocate-image");
  auto mask =
      AllocateImage(*foreground_mask_allocator_, GetSoftwareFenceFactory(), input.segmentation_mask->GetSideband(),
                    *foreground_mask_spec_, {"EisNode::AllocateForegroundMask"});
  if (mask.ok()) return *std::move(mask);
  LOG_EVERY_N_SEC(WARNING, 5) << "fail to allocate foreground mask: " << mask.status();
  return nullptr;
}

Status EisNode::ProcessVideo(NodeRun& run) {
  const std::shared_ptr<EisResult> result = TakeResult(run.frame_number());
  if (result == nullptr) return OkStatus();  // the controller has not seen this frame
  const RequestPayload* const request = run.Get(video_request_);
  if (request == nullptr) {
    result->kernel_fence.Signal(CancelledError("The request was dropped"));
    return OkStatus();
  }

  const bool is_wanted = spec_.video_stream_id && request->requested_output_streams().contains(*spec_.video_stream_id);
  const EisControllerInput input = {.request_id = request->request_id(),
                                    .physical_camera_id = camera_number_,
                                    .request_metadata = request->request_metadata(),
                                    .process_type = EisProcessType::kVideo,
                                    .is_frame_dropped = !is_wanted};
  EisControllerOutput output = {.eis_result = result};
  if (is_wanted) {
    output.warp_mesh = std::make_shared<WarpMesh>(mesh_size_);
    output.warp_mesh->request_id = request->request_id();
    if (const TnrAlignStats* const stats = run.Get(align_stats_)) {
      output.video_gmv = std::make_shared<TnrAlignStats>(*stats);
      output.video_gmv->fence = std::make_shared<SoftwareFence>();
    }
    output.foreground_mask = run.GetShared(semifinished_mask_input_);
    if (spec_.data_dump_enabled) output.dump_data = std::make_shared<CamDataDump>();
    run.Send(video_warp_mesh_, output.warp_mesh);
    run.Send(video_gmv_, output.video_gmv);
  }
  const Status status = context_->Process(*GetAllocator(), input, output);
  SignalRest(status, output);
  result->kernel_fence.Signal(status.ok() ? CancelledError("There are no kernels for this frame") : status);
  if (!is_wanted) return OkStatus();
  if (status.ok()) run.Send(final_mask_output_, output.foreground_mask);
  run.Send(video_dump_data_, output.dump_data);
  return status;
}

void EisNode::KeepResult(int64_t frame_number, std::shared_ptr<EisResult> result) {
  const MutexLock lock(mutex_);
  eis_results_.insert_or_assign(frame_number, std::move(result));
}

std::shared_ptr<EisResult> EisNode::TakeResult(int64_t frame_number) {
  size_t left = 0;
  const auto entry = [&] {
    const MutexLock lock(mutex_);
    auto taken = eis_results_.extract(frame_number);
    left = eis_results_.size();
    return taken;
  }();
  if (left > kMaxWaitingResults) {
    LOG_EVERY_N_SEC(WARNING, 5) << "EIS result map size: " << left << ", FN: " << frame_number;
  }
  return entry ? entry.mapped() : nullptr;
}

}  // namespace rezaz
