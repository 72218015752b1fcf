/*
 * Keeps what was computed for a live raw frame and plays it back when a request names the same
 * sensor timestamp. One class serves both ends. As saver it joins, by frame number, the payloads
 * of one input group with the file descriptor from another, and puts the record into the camera's
 * store. As fetcher it takes the record out, makes the raw images and sends everything on.
 * Channels tie an input and an output to a field of the record. The saver's halves come in either
 * order, so maps under `mutex_` hold the earlier one; StartImpl must have set `store_` before
 * frames arrive.
 */
#include "rezaz/core/reprocessing/reprocessing_data_node.h"

#include <algorithm>

#include "fmt/format.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/sensor/sensor_mode_checks.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/memory/request_stream_allocation.h"

namespace rezaz {
namespace {

// Both properties are read once, in the constructor, so a change reaches only nodes that are built
// afterwards.
constexpr Property<bool> kDebugLog{"vendor.camera.debug.enable_reprocessing_debug_log", false,
                                   "the log says which frames are saved for reprocessing"};
constexpr Property<bool> kOwnTuningPoint{"vendor.camera.debug.enable_isp_reprocessing_tuning_point", true,
                                         "a reprocessed frame has the tuning of a still capture"};

// The saver's two groups are registered under these names, and ProcessInput tells by them which
// half of a frame has arrived.
constexpr std::string_view kDataGroup = "tuning_data_group";
constexpr std::string_view kImageGroup = "zsl_image_group";
constexpr auto kSingleExposure = rezaz_api::ExposureMode::kSingleExposure;

// Both ends take their key from this one tag, which is how a request finds its record. Null
// metadata and a missing tag look the same to the callers, who report either as not found.
std::optional<int64_t> GetSensorTimestamp(const std::shared_ptr<const CameraMetadata>& metadata) {
  return metadata != nullptr ? metadata->GetFirst<int64_t>(ANDROID_SENSOR_TIMESTAMP) : std::nullopt;
}

}  // namespace

// Does all the lookups that can fail, so a missing controller becomes a status here and the
// constructor gets a complete environment. Of the sensor mode and the characteristics only values
// are kept, as they are at this moment.
StatusOr<std::shared_ptr<ReprocessingDataNode>> ReprocessingDataNode::Make(
    std::string_view name, std::shared_ptr<Allocator> allocator, const DeviceContext& device_context,
    const ReprocessingDataNodeSpec& spec, const ReprocessingDataNodeOptions& options, const CameraId& camera) {
  const PerfTrace trace(0, "ReprocessingDataNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<ReprocessingDataController>(),
                   name << " failed to get reprocessing_data_controller from device_context.");
  ASSIGN_OR_RETURN(const auto sensors, device_context.GetController<MultiSensorController>(camera),
                   "ReprocessingDataNode failed to get SensorController from device_context");
  ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   "ModelSpecificDataController not found in device context");
  ASSIGN_OR_RETURN(auto tuning, device_context.GetController<TuningController>(),
                   "TuningController not found in device context");
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo mode, sensors->GetSensorMode(camera));
  ASSIGN_OR_RETURN(const CameraCharacteristics* const characteristics, model_data->GetCameraCharacteristics(camera));
  Environment environment = {.camera = camera,
                             .controller = std::move(controller),
                             .tuning_controller = std::move(tuning),
                             .raw_size = mode.output.image.size,
                             .color_filter_arrangement = characteristics->sensor.info.color_filter_arrangement,
                             .sensor_mode_crop = GetSensorCrop(mode)};
  return std::make_shared<ReprocessingDataNode>(name, std::move(allocator), std::move(environment), spec, options);
}

ReprocessingDataNode::ReprocessingDataNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                                           Environment environment, const ReprocessingDataNodeSpec& spec,
                                           const ReprocessingDataNodeOptions& options)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      environment_(std::move(environment)),
      spec_(spec),
      options_(options),
      debug_log_enabled_(kDebugLog.Get()),
      reprocessing_tuning_point_enabled_(kOwnTuningPoint.Get()),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), first_frame_),
      raw_otf_set_("raw_otf_set", request_, FrameTypePattern::ForImageSet(kSingleExposure)) {
  LOG(INFO) << "Creating ReprocessingDataNode " << (IsSaver() ? "(saver)" : "(fetcher)") << " for camera_id "
            << environment_.camera.GetVorivuCameraHalIdDeprecated();
  CHECK(IsSaver() || spec.batch_size == 1) << "frames come back one at a time";
  // DeclareGroups collects the ports from `channels_`, so the channels have to exist first.
  MakeChannels();
  DeclareGroups();
}

// The table of all that a record carries. Its order is the order in which payloads are stored and
// replayed, and the two names are those by which input() and output() find a port. A further
// payload needs a field in ReprocessingData and a line here.
void ReprocessingDataNode::MakeChannels() {
  using Data = ReprocessingData;
  // T is deduced from the field, so the port types always fit the record. A disabled channel is
  // created as well, and its ports can be looked up, but DeclareGroups leaves them out.
  const auto add = [&]<typename T>(std::shared_ptr<T> Data::* field, const char* input, const char* output,
                                   bool enabled = true, bool drop_tolerant = false) {
    // One record stands for a batch. With a batch of 4 each window has a skip of 4, but that of
    // the sensor properties has a size of 4 where the others have 1.
    const WindowParams window = {.size = std::same_as<T, SensorProperties> ? spec_.batch_size : 1,
                                 .skip = spec_.batch_size};
    // The channel lives on the heap, so its ports stay where they are when `channels_` grows.
    // DeclareGroups hands out their addresses.
    channels_.push_back({std::make_unique<TypedReprocessingChannel<T>>(field, input, window, output, request_), enabled,
                         drop_tolerant});
  };
  const ReprocessingDataNodeOptions& o = options_;
  const DumpOptions& dump = o.cam_data_dump_switches;
  add(&Data::exposure_configs, "exposure_configs", "exposure_config");
  add(&Data::tuning_point, "tuning_point", "tuning_point");
  add(&Data::stats_exposure, "stats_exposure", "stats_exposure", o.enable_stats_exposure);
  add(&Data::local_tone_mapping, "local_tone_mapping", "tone_mapping", o.enable_local_tone_mapping);
  add(&Data::ae_stats_config, "ae_stats_config", "ae_config");
  add(&Data::ae_data, "ae_data", "ae_frame_data");
  add(&Data::awb_config, "awb_config", "awb_config");
  add(&Data::awb_frame_data, "awb_frame_data", "awb_frame_data");
  add(&Data::white_balance_config, "white_balance_config", "white_balance_config");
  add(&Data::cdaf_config, "cdaf_config", "cdaf_config", o.enable_cdaf);
  add(&Data::pdaf_config, "pdaf_config", "pdaf_config", o.enable_pdaf);
  add(&Data::gp_scaler_request, "gp_scaler_request", "gp_scaler_request", o.enable_gp_scaler_request);
  add(&Data::metadata, "metadata", "metadata");
  add(&Data::early_metadata, "early_metadata", "early_metadata");
  add(&Data::shutter_notification, "shutter_notification", "shutter_notification");
  add(&Data::sensor_properties, "sensor_properties", "sensor_properties");
  add(&Data::warp_mesh, "warp_mesh", "warp_mesh", o.enable_warp_mesh);
  add(&Data::davad_lsc_tuning, "davad_lsc_tuning", "davad_lsc_tuning", o.enable_davad);
  // The one payload that may be absent: its drop still lets the frame be saved, while a drop on
  // another enabled channel gives the whole frame up.
  add(&Data::davad_factored_lsc_tuning, "davad_factored_lsc_tuning", "davad_factored_lsc_tuning", o.enable_davad,
      /*drop_tolerant=*/true);
  add(&Data::cam_data_dump_sensor, "cam_data_dump_sensor", "sensor_dump_data", dump.any());
  add(&Data::cam_data_dump_awb, "cam_data_dump_awb", "awb_dump_data", dump.any());
  // Both conditions count: without davad nothing would fill this input, and as a required one it
  // would keep every frame from being saved.
  add(&Data::cam_data_dump_davad, "cam_data_dump_davad", "davad_dump_data", dump.proto && o.enable_davad);
  add(&Data::cam_data_dump_local_tone_mapping, "cam_data_dump_local_tone_mapping", "local_tone_mapping_dump_data",
      dump.proto && o.enable_local_tone_mapping);
}

// The fetcher has a single group that the request alone drives, with all the outputs. The saver
// has two groups and no outputs, so payloads and image are each handled when they come and neither
// waits for the other.
void ReprocessingDataNode::DeclareGroups() {
  constexpr SchedulingParams kScheduling = {.thread_config = {.priority = Priority::kHigh}};
  std::vector<InputPort*> inputs = {&request_, &dpm_mode_};
  std::vector<OutputPort*> outputs = EnabledOutputs(
      {{&raw_otf_set_}, {&raw_bayer_dma_}, {&tuning_point_data_, options_.cam_data_dump_switches.proto}});
  for (const Channel& channel : channels_) {
    // A switched-off port stays out of both lists, so the node doesn't depend on an input that
    // this configuration doesn't use.
    if (!channel.enabled) continue;
    inputs.push_back(&channel.ports->input());
    outputs.push_back(&channel.ports->output());
  }
  if (!IsSaver()) return AddInputGroup({&request_}, outputs, kScheduling);
  AddNamedInputGroup(kDataGroup, inputs, {}, kScheduling);
  AddNamedInputGroup(kImageGroup, {&saver_framework_image_}, {}, kScheduling);
}

// Takes the channel's input name, which can differ from its output name. An unknown name ends the
// process, so a wiring mistake shows while the graph is being built.
InputProxy ReprocessingDataNode::input(std::string_view name) {
  const auto found = std::ranges::find_if(channels_, [&](const Channel& c) { return c.ports->input().name() == name; });
  CHECK(found != channels_.end()) << GetInstanceName() << " has no input " << name;
  return ProxyOf(this, found->ports->input());
}

// Takes the output name: "tone_mapping" is found here, whereas "local_tone_mapping" is an input
// name and fails the check.
OutputProxy ReprocessingDataNode::output(std::string_view name) {
  const auto found =
      std::ranges::find_if(channels_, [&](const Channel& c) { return c.ports->output().name() == name; });
  CHECK(found != channels_.end()) << GetInstanceName() << " has no output " << name;
  return ProxyOf(this, found->ports->output());
}

Status ReprocessingDataNode::StartImpl() {
  if (debug_log_enabled_) LOG(INFO) << GetInstanceName() << " starting.";
  // Saver and fetcher never meet directly; they share what the controller returns for their
  // camera.
  store_ = environment_.controller->GetStore(environment_.camera, debug_log_enabled_);
  // The saver's crop is for a fetcher that has none. The graphs here give both nodes theirs when they are built.
  if (IsSaver()) {
    // The store gets the address of a member of this node, so StopImpl has to withdraw it before
    // the node goes away.
    store_->SetReprocessingCrop(&reprocessing_crop_);
  } else if (auto* const crop = store_->GetReprocessingCrop(); crop != nullptr && !reprocessing_crop_.IsAssigned()) {
    reprocessing_crop_.Follow(*crop);
  }
  return OkStatus();
}

Status ReprocessingDataNode::StopImpl() {
  if (debug_log_enabled_) LOG(INFO) << GetInstanceName() << " stopping.";
  // Withdraws the crop only if it is still this node's, so that one set by another saver survives.
  // This must come before the store is let go; a null store means that the node was not started.
  if (store_ != nullptr && store_->GetReprocessingCrop() == &reprocessing_crop_) store_->SetReprocessingCrop(nullptr);
  store_.reset();
  const MutexLock lock(mutex_);
  raw_fd_by_frame_number_.clear();
  awaiting_image_.clear();
  // Frame numbers may begin anew after a restart. Were this left at 50, the payloads of frames 0
  // to 50 would look as if their images had already passed, and would be given up instead of
  // waiting.
  last_image_number_ = -1;
  return OkStatus();
}

Status ReprocessingDataNode::ProcessInput(const InputFrameMap& inputs) {
  // Each run is numbered by the port that drives its group, the image or the request. Those two
  // numbers are what joins the halves of a frame. The fetcher's unnamed group takes the second
  // path.
  if (inputs.input_group_name == kImageGroup) {
    NodeRun run(*this, inputs, saver_framework_image_);
    return run.Finish(ProcessRawImage(run));
  }
  NodeRun run(*this, inputs, request_);
  return run.Finish(IsSaver() ? ProcessInputAsSaver(run) : ProcessInputAsFetcher(run));
}

// A drop is an ordinary event here, not an error: the callers give up the frame quietly, and only
// the debug log tells.
bool ReprocessingDataNode::IsMissing(const NodeRun& run, const InputPort& port) const {
  if (run.GetFrame(port)->IsUsable()) return false;
  if (debug_log_enabled_) {
    LOG(WARNING) << GetInstanceName() << ": Input data port " << port.name() << " at Frame " << run.frame_number()
                 << " is a drop.";
  }
  return true;
}

// An image that is not the framework's never comes back.
std::optional<int32_t> ReprocessingDataNode::GetRawFd(const NodeRun& run) const {
  // No value stands for both a dropped image and a buffer that didn't come from the framework;
  // either way there is nothing to save the frame under.
  if (IsMissing(run, saver_framework_image_)) return std::nullopt;
  const Buffer& buffer = *run.Get(saver_framework_image_)->buffers().back();
  if (debug_log_enabled_) {
    LOG(INFO) << GetInstanceName() << ": Received bayer dma FD: " << buffer.GetFd()
              << ", original FD: " << buffer.GetFrameworkFd();
  }
  // Zero is a valid descriptor, so only a negative one counts as none.
  return buffer.GetFrameworkFd() < 0 ? std::nullopt : std::optional(buffer.GetFrameworkFd());
}

// The image half of the join. It notes under the lock that the image has passed, picks up payloads
// that were waiting for it, and saves them after the lock is released.
Status ReprocessingDataNode::ProcessRawImage(const NodeRun& run) {
  const std::optional<int32_t> raw_fd = GetRawFd(run);
  std::map<int64_t, ReprocessingData>::node_type data;
  {
    const MutexLock lock(mutex_);
    // Set even when there is no descriptor. Otherwise payloads that come later would be put aside
    // for an image that has already been and gone.
    last_image_number_ = run.frame_number();
    // Takes the entry out of the map whole, so the record is neither copied nor found a second
    // time.
    data = awaiting_image_.extract(run.frame_number());
    if (raw_fd) raw_fd_by_frame_number_.emplace_back(run.frame_number(), *raw_fd);
    // The oldest descriptor goes first. If the payloads of that frame come only later, they find
    // none and the frame is not saved.
    if (raw_fd_by_frame_number_.size() > kMaxRawFdEntries) raw_fd_by_frame_number_.pop_front();
  }
  return data.empty() ? OkStatus() : Save(run.frame_number(), std::move(data.mapped()), raw_fd);
}

// The payload half of the join. It fills a record, then either leaves it for the image to pick up
// or, if the image has passed, saves it with the remembered descriptor.
Status ReprocessingDataNode::ProcessInputAsSaver(const NodeRun& run) {
  if (IsMissing(run, request_)) return OkStatus();
  ReprocessingData data;
  for (const Channel& channel : channels_) {
    // One missing payload gives up the frame with an OK status, so required fields are never null
    // in a stored record. Save and PrepareForReplay rely on this.
    if (channel.enabled && !channel.drop_tolerant && IsMissing(run, channel.ports->input())) return OkStatus();
    channel.ports->Store(run, data);
  }
  const PowerMode mode = GetPowerModeFromFrame(*run.GetFrame(dpm_mode_));
  if (mode != PowerMode::kUndefined) {
    LOG(INFO) << GetInstanceName() << ": frame number: " << run.frame_number()
              << ", power_mode: " << PowerModeToString(mode);
  }
  // Frames in standby are not kept. An undefined mode doesn't count as standby, and such a frame
  // goes on.
  if (mode == PowerMode::kStandby) return OkStatus();

  std::optional<int32_t> raw_fd;
  {
    const MutexLock lock(mutex_);
    // After image 10 the payloads of frame 12 wait, while those of frame 9 or 10 look for their
    // descriptor at once. The comparison and the insertion share one lock with the image side's
    // update and extraction; apart, an image could slip in between and the record would wait in
    // vain.
    if (run.frame_number() > last_image_number_) {
      awaiting_image_.insert_or_assign(run.frame_number(), std::move(data));
      return OkStatus();
    }
    const auto found =
        std::ranges::find(raw_fd_by_frame_number_, run.frame_number(), &std::pair<int64_t, int32_t>::first);
    // Not found means that the image was unusable or its descriptor has been pushed out. `raw_fd`
    // then stays empty and Save skips the frame.
    if (found != raw_fd_by_frame_number_.end()) raw_fd = found->second;
  }
  return Save(run.frame_number(), std::move(data), raw_fd);
}

// Reached from whichever half came second, without the lock. A frame without a descriptor is
// skipped with OK, but one without a timestamp is an error, since no request could ever name it.
Status ReprocessingDataNode::Save(int64_t frame_number, ReprocessingData&& data, std::optional<int32_t> raw_fd) {
  if (!raw_fd) {
    if (debug_log_enabled_) LOG(WARNING) << GetInstanceName() << ": No RAW buffer FD for frame number " << frame_number;
    return OkStatus();
  }
  // The shutter notification is used without a null check because its channel is always enabled
  // and doesn't tolerate drops. Making it optional would need a check here.
  const std::optional<int64_t> timestamp = GetSensorTimestamp(data.shutter_notification->GetMetadata());
  if (!timestamp) {
    return NotFoundErrorBuilder() << "ANDROID_SENSOR_TIMESTAMP not found (saver) at frame: " << frame_number;
  }
  return store_->Save(*timestamp, std::move(data), *raw_fd);
}

// Nothing is sent before all is at hand, so that a request fails as a whole.
Status ReprocessingDataNode::ProcessInputAsFetcher(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return OkStatus();
  // FetchRawImages takes the first of these streams without looking, so an empty list has to be
  // refused before.
  if (request->requested_input_streams().empty()) {
    return InvalidArgumentError("input_buffers should be not empty when getting a reprocessing request.");
  }
  const std::optional<int64_t> timestamp = GetSensorTimestamp(request->request_metadata());
  if (!timestamp) {
    return NotFoundErrorBuilder() << "ANDROID_SENSOR_TIMESTAMP not found (fetcher) at frame: " << run.frame_number();
  }
  ASSIGN_OR_RETURN(
      ReprocessingData data, store_->Fetch(*timestamp),
      "failed to fetch data for frame number: " << run.frame_number() << ", ANDROID_SENSOR_TIMESTAMP: " << *timestamp);
  std::shared_ptr<Image> on_the_fly, raw;
  // The last step that can fail; the sends begin after it.
  RETURN_IF_ERROR(FetchRawImages(*request, on_the_fly, raw));

  // Has to precede the replay, because it puts altered copies into `data` and the channels send
  // what they find there.
  PrepareForReplay(data, raw, run);
  for (const Channel& channel : channels_) channel.ports->Replay(data, run);
  run.Send(raw_otf_set_, RawImageSet(ExposureSetBase<std::shared_ptr<Image>>(kSingleExposure, {on_the_fly})));
  run.Send(raw_bayer_dma_, raw);
  LOG(INFO) << GetInstanceName() << ": Successfully fetched frame: " << run.frame_number()
            << ", request_id: " << request->request_id() << ", timestamp: " << *timestamp;
  return OkStatus();
}

// One without memory, as a sensor would announce it, and the request's input buffer.
Status ReprocessingDataNode::FetchRawImages(const RequestPayload& request, std::shared_ptr<Image>& on_the_fly,
                                            std::shared_ptr<Image>& raw) {
  // Both images carry the same colour pattern and crop, so later stages read the returned frame as
  // they would one from the sensor.
  const Image::Sideband sideband = {.color_filter_arrangement = environment_.color_filter_arrangement,
                                    .crop_region = environment_.sensor_mode_crop};
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(environment_.raw_size, HalPixelFormat::RAW10),
                   "Error creating ImageFormat");
  ASSIGN_OR_RETURN(on_the_fly, Image::Make(format, sideband, {std::make_shared<VirtualBuffer>()}),
                   "Error creating otf_image");
  const AllocationSpec spec =
      AllocateForRequestStream(request.request_id(), *request.requested_input_streams().begin(), format, kAllocDefault);
  ASSIGN_OR_RETURN(raw, AllocateImage(*GetAllocator(), sideband, spec, {"ReprocessingDataNode::ProcessInputAsFetcher"}),
                   "failed to allocate input stream rdma image");
  // Nothing in this node writes to the buffer, so its fences are signalled at once; whoever waits
  // for them would otherwise be stuck.
  raw->SignalFences(OkStatus());
  return OkStatus();
}

// Changes copies: the stored payloads may be fetched again.
void ReprocessingDataNode::PrepareForReplay(ReprocessingData& data, const std::shared_ptr<Image>& raw, NodeRun& run) {
  if (reprocessing_tuning_point_enabled_) {
    // Only the primary exposure is replayed, as a set of one. The clone has a fence of its own to
    // signal, or its readers would wait. The field can't be null, since its channel is always
    // required.
    const std::shared_ptr<TuningPoint> point = data.tuning_point->GetPrimaryExposure()->CloneForReprocessing();
    point->GetFence()->Signal(OkStatus());
    data.tuning_point =
        std::make_shared<TuningPointSet>(ExposureSetBase<std::shared_ptr<TuningPoint>>(kSingleExposure, {point}));
  }
  const DumpOptions& dump = options_.cam_data_dump_switches;
  if (dump.sensor_raw && data.cam_data_dump_sensor != nullptr) {
    // The record shares this dump with the store. Appending to it directly would add another image
    // with each fetch and keep the raw buffers alive.
    data.cam_data_dump_sensor = std::make_shared<CamDataDump>(*data.cam_data_dump_sensor);
    // The number is that of the reprocessing run, not of the frame when it was saved: run 12 of
    // camera 0 gives cam_0_raw_frame_12.raw.
    data.cam_data_dump_sensor->image_dumps.push_back(
        {fmt::format("cam_{}_raw_frame_{}.raw", environment_.camera.GetVorivuCameraHalIdDeprecated(),
                     run.frame_number()),
         raw, /*detailed_name=*/true});
  }
  if (!dump.proto) return;
  // Comes after the tuning point may have been replaced, so the dump describes the one that is
  // actually replayed.
  const auto record = std::make_shared<TuningPointOpaqueMetadata>(
      environment_.tuning_controller->CreateTuningPointOpaqueMetadata(data.tuning_point->GetPrimaryExposure()));
  run.Send(tuning_point_data_, std::make_shared<CamDataDump>(CamDataDump{.tuning_records = {{"TuningPoint", record}}}));
}

}  // namespace rezaz
