#include "rezaz/core/rectiface/rectiface_node.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/motion_inputs/af_fields.h"
#include "rezaz/core/motion_inputs/camera_role.h"
#include "rezaz/core/motion_inputs/lens_positions.h"
#include "rezaz/core/motion_inputs/query_results.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/crop_exposure.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using enum MulticamRole;

constexpr std::string_view kQueryGroup = "rectiface_query_group";
constexpr std::string_view kProcessGroup = "rectiface_process_group";

constexpr Property<bool> kLogProcessing{"vendor.camera.debug.enable_rectiface_process_logging", false,
                                        "the log has the crops and lens positions that rectification cannot use"};

// A frame of a long exposure does not wait longer than this for samples of the lens.
constexpr int64_t kLongestLensQuery = 1'000'000'000;

constexpr float kAspectTolerance = 0.03f;
// From this chip on the image pipe may cut the picture to another aspect ratio than the request's.
constexpr ChipRevision kFreeAspectRevision{11};

MetadataAccessList ReadTags() {
  return MetadataAccessList(
      {tags::kMulticamState, tags::kAdaptiveStreamRequest, tags::kMeshWarpMode, tags::kMeshWarpIsDelta,
       tags::kStabilizationResult, tags::kAfRoiTrackingRequest, tags::kAeRoiTrackingRequest, tags::kCaptureState,
       ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_DISTORTION_CORRECTION_MODE,
       ANDROID_CONTROL_AF_REGIONS, ANDROID_CONTROL_AF_MODE, ANDROID_SENSOR_PIXEL_MODE, ANDROID_SCALER_CROP_REGION});
}

// Whether the request needs the samples of that camera: it leads, or it accompanies the lead.
bool IsActive(const MulticamState& state, uint32_t camera_number) {
  return state.lead_camera_id == camera_number || (state.num_followers > 0 && (state.followers[0].reasons & 1) != 0);
}

float AspectRatioOf(int width, int height) {
  return static_cast<float>(width) / static_cast<float>(std::max(height, 1));
}
bool HaveOtherAspects(const Rect& a, const Rect& b) {
  return std::abs(AspectRatioOf(a.width(), a.height()) - AspectRatioOf(b.width(), b.height())) > kAspectTolerance;
}

}  // namespace

StatusOr<std::shared_ptr<RectifaceNode>> RectifaceNode::Make(std::string_view name, const DeviceContext& device_context,
                                                             const RectifaceNodeSpec& spec,
                                                             std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "RectifaceNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.rectiface, device_context.GetController<RectifaceController>(),
                   "RectifaceNode failed to get RectifaceController");
  ASSIGN_OR_RETURN(controllers.calibration_data,
                   device_context.GetController<CalibrationDataController>(spec.camera_id),
                   name << "RectifaceNode failed to get CalibrationDataController for camera_id("
                        << CameraIdToString(spec.camera_id) << ") from device_context.");
  ASSIGN_OR_RETURN(controllers.throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController");
  if (spec.has_ois_input) {
    ASSIGN_OR_RETURN(controllers.ois, device_context.GetController<OisController>(spec.camera_id));
  }
  if (spec.has_af_input) {
    ASSIGN_OR_RETURN(controllers.actuator, device_context.GetController<ActuatorController>(spec.camera_id));
  }
  ASSIGN_OR_RETURN(controllers.motion_sensor, device_context.GetController<MotionSensorController>(),
                   " failed to get MotionSensorController");
  ASSIGN_OR_RETURN(controllers.multicam, device_context.GetController<MulticamController>(),
                   " failed to get MulticamController");
  return std::make_shared<RectifaceNode>(name, std::move(controllers), spec, std::move(allocator));
}

RectifaceNode::RectifaceNode(std::string_view name, Controllers controllers, const RectifaceNodeSpec& spec,
                             std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      spec_(spec),
      controllers_(std::move(controllers)),
      camera_number_(NumberOf(spec.camera_id)),
      uses_query_interval_(controllers_.rectiface->GetQueryIntervalOption()),
      logs_processing_(kLogProcessing.Get()),
      is_debugged_(kEisDebug.Get()),
      query_power_mode_(spec.camera_id, controllers_.throttle),
      power_mode_(spec.camera_id, controllers_.throttle),
      query_request_("query_request", ReadTags()),
      process_request_("process_request", ReadTags()),
      yuv_image_(MakeCameraPort<Image>(spec.multicam_routing_enabled, "yuv_image")),
      raw_to_yuv_crop_(MakeCameraPort<NormalizedCrop>(spec.multicam_routing_enabled, "raw_to_yuv_crop_input")),
      af_data_(MakeCameraPort<AfFrameData>(spec.multicam_routing_enabled, "af_data")),
      actuator_input_(
          MakeCameraPort<ActuatorReadoutPacket>(spec.multicam_routing_enabled, "actuator_readout_packet_input")),
      ois_input_(MakeCameraPort<OisSamplePacket>(spec.multicam_routing_enabled, "ois_sample_packet_input")),
      multicam_data_input_(MakeMulticamInputPort<RectifaceMulticamData>("multicam_data_input")),
      blending_signal_(MakeMulticamInputPort<BlendingSignal>("multicam_blending_signal_input")) {
  const bool routed = spec.multicam_routing_enabled;
  // A camera of a logical camera may be accompanied by one that has what it lacks itself.
  const bool has_ois = spec.has_ois_input || routed;
  const bool has_af = spec.has_af_input || routed;
  AddNamedInputGroup(kQueryGroup,
                     EnabledInputs({{&query_request_},
                                    {&dpm_mode_query_},
                                    {&sensor_properties_query_},
                                    {&shutter_notification_query_},
                                    {&last_gyro_timestamp_input_},
                                    {&input_from_lead_to_lead_, routed}}),
                     EnabledOutputs({{&gyro_query_output_},
                                     {&ois_output_, spec.has_ois_input},
                                     {&actuator_output_, spec.has_af_input},
                                     {&multicam_data_output_, routed}}));
  AddNamedInputGroup(kProcessGroup,
                     EnabledInputs({{&process_request_},
                                    {&dpm_mode_process_},
                                    {&sensor_properties_process_},
                                    {&shutter_notification_process_},
                                    {&gyro_query_input_},
                                    {&yuv_image_},
                                    {&raw_to_yuv_crop_},
                                    {&af_data_, has_af},
                                    {&actuator_input_, has_af},
                                    {&ois_input_, has_ois},
                                    {&multicam_data_input_, routed},
                                    {&blending_signal_, routed && spec.has_multicam_blending_signal_input},
                                    {&face_detection_, spec.has_face_detection_input},
                                    {&segmentation_mask_, spec.has_segmentation_input},
                                    {&saliency_data_, spec.has_saliency_input},
                                    {&alignment_map_, spec.has_alignment_map_input},
                                    {&zir_tracking_data_, spec.zir_roi_tracking_data_enabled},
                                    {&aizoom_tracking_data_, spec.aizoom_roi_tracking_data_enabled}}),
                     EnabledOutputs({{&warp_mesh_},
                                     {&warp_mesh_metadata_},
                                     {&blending_mask_},
                                     {&eis_result_},
                                     {&saliency_config_, spec.aizoom_saliency_config_enabled},
                                     {&last_gyro_timestamp_output_},
                                     {&output_from_lead_to_lead_, routed}}));
}

RectifaceNode::~RectifaceNode() = default;

Status RectifaceNode::StartImpl() {
  ASSIGN_OR_RETURN(auto lens_distortion, controllers_.calibration_data->GetLensDistortionCalibration(),
                   *this << ": failed to get lens distortion calibration data");
  if (!frame_size_.HasValue()) return FailedPreconditionError("Frame size deferrable unset");
  ASSIGN_OR_RETURN(gyro_context_, controllers_.motion_sensor->GetGyroContext());
  if (const int32_t delay = kGyroSampleArrivalDelayMs.Get(); delay > 0)
    gyro_context_->SetAsyncQueryTimeout(Milliseconds(delay));
  const RectifaceContextOptions options = {.camera_id = spec_.camera_id,
                                           .logical_camera_id = spec_.logical_camera_id,
                                           .input_frame_size = frame_size_.Get(),
                                           .active_array_size = spec_.active_array_size,
                                           .sensor_mode_crop = spec_.sensor_mode_crop,
                                           .binning_factor = spec_.binning_factor,
                                           .focal_length_mm = spec_.focal_length_mm,
                                           .sensor_width_mm = spec_.sensor_width_mm,
                                           .lens_distortion = std::move(lens_distortion),
                                           .lens_position_scale = spec_.lens_position_scale,
                                           .mesh_size = controllers_.rectiface->GetWarpMeshSize(),
                                           .is_secure = spec_.is_secure,
                                           .is_first_party = spec_.is_first_party,
                                           .is_rectiface_only = spec_.is_rectiface_only,
                                           .blending_mask_size = spec_.blending_mask_size,
                                           .allocator = GetAllocator(),
                                           .num_cameras = spec_.num_cameras,
                                           .multicam_controller = controllers_.multicam};
  ASSIGN_OR_RETURN(context_, controllers_.rectiface->CreateContext(options));
  if (spec_.has_ois_input) {
    ASSIGN_OR_RETURN(ois_context_, controllers_.ois->PowerUp({.camera_id = spec_.camera_id, .power_up = false}));
  }
  auto orientation = controllers_.motion_sensor->GetDeviceOrientationContext();  // not every device knows it
  if (!orientation.ok()) LOG(INFO) << *this << ": Failed to get device orientation context: " << orientation.status();
  orientation_context_ = std::move(orientation).value_or(nullptr);
  return OkStatus();
}

Status RectifaceNode::StopImpl() {
  ois_context_.reset();
  context_.reset();
  orientation_context_.reset();
  gyro_context_.reset();
  query_power_mode_.Reset();
  lens_queries_.Reset();
  power_mode_.Reset();
  is_gyro_awake_ = false;
  return OkStatus();
}

Status RectifaceNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kQueryGroup) {
    NodeRun run(*this, inputs, query_request_);
    return run.Finish(Query(run));
  }
  NodeRun run(*this, inputs, process_request_);
  const Status status = Process(run);
  // The next query continues where this frame's samples ended, so it waits for these also when there was no mesh.
  run.Send(last_gyro_timestamp_output_, Now());
  run.Send(output_from_lead_to_lead_, RectifaceLeadSignal());
  return run.Finish(status);
}

RectifaceMulticamData RectifaceNode::DescribeThisCamera() const {
  return {{.camera_id = spec_.camera_id,
           .active_array_size = spec_.active_array_size,
           .sensor_mode_crop = spec_.sensor_mode_crop,
           .ois_unit = spec_.ois_unit,
           .actuator = controllers_.actuator},
          /*is_active=*/true};
}

Status RectifaceNode::Query(NodeRun& run) {
  const PowerMode power_mode = GetPowerModeFromFrame(*run.GetFrame(dpm_mode_query_));
  query_power_mode_.Update(power_mode);
  const RequestPayload* const request = run.Get(query_request_);
  if (power_mode == PowerMode::kStandby || request == nullptr) return OkStatus();
  const std::optional<MulticamState> state = FindMulticamState(*request);
  const bool is_active = !state || IsActive(*state, camera_number_);
  if (state && spec_.multicam_routing_enabled) {
    const CameraMetadata& settings = *request->request_metadata();
    RectifaceMulticamData data = DescribeThisCamera();
    data.is_active = is_active;
    data.is_bypassed =
        query_power_mode_.IsBypassed(ThrottleFeature::kMurlaneMulticamSync, run.frame_number(), &settings);
    data.crop_region = GetRequestedCrop(settings);
    run.Send(multicam_data_output_, std::move(data));
  }
  if (!is_active) return OkStatus();

  const ShutterNotification* const shutter = run.Get(shutter_notification_query_);
  const SensorProperties* const sensor = run.Get(sensor_properties_query_);
  const StatusOr<int64_t> start =
      shutter != nullptr ? shutter->GetStartOfExposureTimestamp() : UnavailableError("no shutter notification");
  if (!start.ok() || sensor == nullptr) return OkStatus();  // the frame was lost
  const FrameTiming timing = {*start, sensor->exposure_time, sensor->rolling_shutter_skew};
  if (!state || !IsFollower(*state, camera_number_)) {
    const StatusOr<Duration> period = gyro_context_->GetSamplingPeriod();
    const auto window = context_->GetGyroQueryInterval(timing, period.ok() ? std::optional(*period) : std::nullopt);
    if (window) run.Send(gyro_query_output_, gyro_context_->QuerySamplePacket(window->start, window->end));
  }
  QueryLens(run, *start, *sensor);
  return OkStatus();
}

void RectifaceNode::QueryLens(NodeRun& run, int64_t start_of_exposure, const SensorProperties& sensor) {
  const int64_t exposure = ToInt64Nanoseconds(sensor.exposure_time);
  const int64_t skew = ToInt64Nanoseconds(sensor.rolling_shutter_skew);
  const CropExposure crop = GetCropExposure(start_of_exposure, sensor.exposure_time, sensor.rolling_shutter_skew,
                                            spec_.sensor_mode_crop.height(), spec_.active_array_size.height);
  int64_t end =
      start_of_exposure + exposure + std::min(ToInt64Nanoseconds(sensor.frame_duration), skew + kLongestLensQuery);
  if (uses_query_interval_) {
    end = crop.start + exposure + crop.skew;
  } else if (run.frame_number() == 0) {  // the first picture does not wait for the next
    end = crop.middle + crop.skew;
  }
  ActuatorController* const actuator = spec_.has_af_input ? controllers_.actuator.get() : nullptr;
  lens_queries_.Ask(run, {actuator, ois_context_.get(), actuator_output_, ois_output_}, {crop.middle, end},
                    {crop.middle, end});
}

Status RectifaceNode::Process(NodeRun& run) {
  if (power_mode_.Update(*run.GetFrame(dpm_mode_process_)) == PowerMode::kStandby) return OkStatus();
  const bool routed = spec_.multicam_routing_enabled;
  const RequestPayload* const request = run.Get(process_request_);
  if (request == nullptr) {
    // Companions must not wait for this camera.
    if (!routed) context_->Process({.is_frame_dropped = true}).status().IgnoreError();
    return OkStatus();
  }
  const std::optional<MulticamState> state = FindMulticamState(*request);
  if (routed && !state) return OkStatus();  // no frame was routed for it
  const bool is_lead = !state || state->lead_camera_id == camera_number_;
  RectifaceControllerInput input = MakeInput(run, *request, is_lead);
  if (is_lead || !routed) {
    RectifaceMulticamData camera = DescribeThisCamera();
    camera.is_active = !state || IsActive(*state, camera_number_);
    camera.crop_region = GetRequestedCrop(*request->request_metadata());
    AddCamera(run, kLeader, camera, input);
    AddScene(run, input);
  }
  if (routed && is_lead && state->num_active_cameras >= 2) AddFollower(run, input);

  ASSIGN_OR_RETURN(RectifaceControllerOutput output, context_->Process(input));
  AddMeanLensPosition(input, *output.warp_mesh_metadata);
  output.warp_mesh->request_id = request->request_id();
  run.Send(warp_mesh_, std::move(output.warp_mesh));
  run.Send(warp_mesh_metadata_, SharedMetadataSource(spec_.camera_id, std::move(output.warp_mesh_metadata)));
  run.Send(blending_mask_, std::move(output.blending_mask));
  run.Send(eis_result_, std::move(output.eis_result));
  if (output.saliency_zoom_ratio) {
    // The ratio stands in the upper word.
    const auto bits = std::bit_cast<uint32_t>(*output.saliency_zoom_ratio);
    run.Send(saliency_config_, SaliencyConfig{.value = static_cast<int64_t>(uint64_t{bits} << 32)});
  }
  return OkStatus();
}

// What the request says, which is all that a camera contributes which only accompanies another.
RectifaceControllerInput RectifaceNode::MakeInput(const NodeRun& run, const RequestPayload& request,
                                                  bool is_lead) const {
  const CameraMetadata& settings = *request.request_metadata();
  const int64_t frame_number = run.frame_number();
  RectifaceControllerInput input = {
      .request_id = request.request_id(),
      .camera_id = spec_.camera_id,
      .request_metadata = request.request_metadata(),
      .performance_analyzer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, frame_number),
      .multicam_sync_bypassed = power_mode_.IsBypassed(ThrottleFeature::kMurlaneMulticamSync, frame_number, &settings),
      .rectiface_mesh_bypassed = power_mode_.IsBypassed(ThrottleFeature::kRectifaceMesh, frame_number, &settings),
      .multicam_sync_enabled = spec_.multicam_routing_enabled};
  if (!is_lead) return input;
  const auto get_byte = [&](Tag<uint8_t> tag) { return settings.GetFirst<uint8_t>(tag).value_or(0); };
  input.distortion_correction_mode = get_byte(ANDROID_DISTORTION_CORRECTION_MODE);
  input.video_stabilization_mode = get_byte(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE);
  const ModuleSpec& module = spec_.camera_id.GetModuleSpec();
  input.rear_wide_vendor_flag = module.position == CameraPosition::kRear && module.lens_type == LensType::kNormal &&
                                get_byte(tags::kAdaptiveStreamRequest) == 1;
  const GraphConfiguration& configuration = spec_.graph_configuration;
  const GraphConfiguration::StreamIds& streams = request.requested_output_streams();
  const rezaz_api::StreamMode mode =
      GetStreamMode(configuration.GetTunableUseCases(streams), configuration.GetTunableFormats(streams),
                    configuration.GetCombinedTunableUsage(streams), settings);
  constexpr uint8_t kTakesVideo = 2;
  input.video_mode = mode == rezaz_api::StreamMode::kVideoPreview || mode == rezaz_api::StreamMode::kVideoRecording ||
                     (is_debugged_ && get_byte(tags::kCaptureState) == kTakesVideo);
  return input;
}

void RectifaceNode::AddScene(const NodeRun& run, RectifaceControllerInput& input) {
  if (const SensorProperties* const sensor = run.Get(sensor_properties_process_)) {
    input.exposure_time = sensor->exposure_time;
    input.rolling_shutter_skew = sensor->rolling_shutter_skew;
    input.frame_duration = sensor->frame_duration;
    input.sync_lag = sensor->sync_difference;
    input.gain_factor = static_cast<float>(sensor->analog_gain);
    input.combined_gain_factor = static_cast<float>(sensor->digital_gain * sensor->isp_gain);
  }
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_process_)) {
    const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp();
    if (start.ok()) input.start_of_exposure_timestamp = *start;
  }
  input.gyro_sample_packet = FindPacket(run.Get(gyro_query_input_), is_gyro_awake_);
  const auto orientations = orientation_context_ != nullptr ? orientation_context_->GetDeviceOrientations(1) : nullptr;
  if (orientations != nullptr && !orientations->empty()) input.device_orientation = orientations->front().orientation;
  input.face_detection = run.GetShared(face_detection_);
  input.segmentation_mask = run.GetShared(segmentation_mask_);
  input.saliency_data = run.GetShared(saliency_data_);
  input.alignment_map = run.GetShared(alignment_map_);
  const TrackingData* tracked = run.Get(zir_tracking_data_);
  if (tracked == nullptr) tracked = run.Get(aizoom_tracking_data_);
  if (tracked != nullptr) input.roi_tracking_data = tracked->payload;
}

void RectifaceNode::AddCamera(const NodeRun& run, MulticamRole role, const RectifaceMulticamData& camera,
                              RectifaceControllerInput& input) {
  CameraCrops& crops =
      crops_.try_emplace(NumberOf(camera.camera_id), camera.active_array_size, camera.sensor_mode_crop).first->second;
  input.yuv_image = GetOf<Image>(role, yuv_image_, run);
  crops.UpdateImage(input.yuv_image.get());
  const bool cuts_freely = kChipRevision >= kFreeAspectRevision;
  const auto blending = GetOf<BlendingSignal>(kFollower, blending_signal_, run);
  const bool is_blended = blending != nullptr && blending->should_blend;
  if (role == kLeader || !cuts_freely || is_blended) {
    crops.UpdateRawToYuv(GetOf<NormalizedCrop>(role, raw_to_yuv_crop_, run).get());
  }
  input.reference_region = crops.image();
  input.raw_to_yuv_crop = crops.raw_to_yuv();
  if (logs_processing_ && !crops.FindShown(camera.crop_region)) {
    LOG(WARNING) << *this << ": No intersection between a input scaper crop and the latest full yuv crop: "
                 << crops.raw_to_yuv();
  }
  const Rect shown = crops.ClipToPicture(camera.crop_region);
  input.scaler_crop_region = cuts_freely ? FitToWarp(shown) : shown;

  if (const auto focus = GetOf<AfFrameData>(role, af_data_, run)) {
    const AfFields fields = ReadAfFields(*focus);
    input.af_value = fields.focus_distance;
    input.af_state = fields.af_state;
    input.target_focus_types = AfFrameData::FromMetadata(focus->metadata.get()).value_or(std::vector<uint8_t>());
    if (!focus->metering_rois.empty()) {
      const RectF& region = focus->metering_rois.front().rect;
      const auto whole = [](float value) { return static_cast<int32_t>(std::clamp(value, -1e6f, 1e6f)); };
      input.af_region = {whole(region.left()), whole(region.top()), whole(region.width()), whole(region.height())};
    }
  }
  if (!camera.is_active) return;
  input.ois_sample_packet = GetOf<OisSamplePacket>(role, ois_input_, run);
  if (input.ois_sample_packet != nullptr) input.ois_camera_value = camera.ois_unit;
  const auto readout = GetOf<ActuatorReadoutPacket>(role, actuator_input_, run);
  if (readout == nullptr) return;
  const Status status =
      FillLensReadout(camera.actuator.get(), readout.get(), NumberOf(camera.camera_id), input.lens_positions);
  if (status.ok()) return;
  if (logs_processing_) LOG(INFO) << *this << ": Failed to convert logical lens position, status: " << status;
  LOG_EVERY_N_SEC(WARNING, 5) << *this << ": process actuator position error: " << status;
}

void RectifaceNode::AddFollower(const NodeRun& run, RectifaceControllerInput& input) {
  const auto camera = GetOf<RectifaceMulticamData>(kFollower, multicam_data_input_, run);
  if (camera == nullptr) return;
  const auto follower =
      std::make_shared<RectifaceControllerInput>(RectifaceControllerInput{.request_id = input.request_id,
                                                                          .camera_id = camera->camera_id,
                                                                          .multicam_sync_bypassed = camera->is_bypassed,
                                                                          .multicam_sync_enabled = true});
  AddCamera(run, kFollower, *camera, *follower);
  // A crop of another shape than the lead's was made for something else than the switch between the two.
  if (kChipRevision >= kFreeAspectRevision && HaveOtherAspects(input.raw_to_yuv_crop, follower->raw_to_yuv_crop)) {
    follower->raw_to_yuv_crop = follower->reference_region;
  }
  input.multicam_sync_data = follower;
}

// The part of the crop that the warped picture can show: it is cut above and below when the picture is wider.
Rect RectifaceNode::FitToWarp(const Rect& crop) const {
  if (!pre_warp_image_size_.HasValue()) return crop;
  const Size picture = pre_warp_image_size_.Get();
  const float wanted = AspectRatioOf(picture.width, picture.height);
  if (wanted - AspectRatioOf(crop.width(), crop.height()) <= kAspectTolerance) return crop;
  const float height = static_cast<float>(crop.width()) / wanted;
  const auto top =
      static_cast<int32_t>(static_cast<float>(crop.top()) + (static_cast<float>(crop.height()) - height) / 2);
  return {crop.left(), top, crop.right(), top + static_cast<int32_t>(height)};
}

void RectifaceNode::AddMeanLensPosition(const RectifaceControllerInput& input, CameraMetadata& metadata) const {
  if (!spec_.is_first_party || !input.lens_positions || input.lens_positions->positions.empty()) return;
  std::optional<float> mean;
  if (input.start_of_exposure_timestamp && input.exposure_time && input.rolling_shutter_skew) {
    const int64_t start = *input.start_of_exposure_timestamp;
    const int64_t end = start + ToInt64Nanoseconds(*input.exposure_time + *input.rolling_shutter_skew);
    mean = GetMeanLensPosition(*input.lens_positions, start, end);
  }
  const float position = mean.value_or(input.lens_positions->positions.front().position);
  UpdateMetadataOrDie(tags::kMeanLensPosition,
                      static_cast<int32_t>(position * static_cast<float>(spec_.lens_position_scale)), &metadata);
}

}  // namespace rezaz
