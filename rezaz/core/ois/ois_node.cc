#include "rezaz/core/ois/ois_node.h"

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using LimitMode = OisNodeSpec::MovieAngleLimitMode;

constexpr Property<bool> kForceJitter{"vendor.camera.debug.force_ois_jitter_on", false,
                                      "the stabiliser always jitters"};
constexpr Property<bool> kForceFastCentering{"vendor.camera.debug.force_ois_fast_centering", false,
                                             "the stabiliser always returns quickly to its centre"};

constexpr std::string_view kRequestGroup = "request_group";
constexpr std::string_view kUpdateGroup = "update_group";

MetadataAccessList ReadTags() {
  return MetadataAccessList({tags::kMulticamState, tags::kOisJitter, tags::kVirtualTransition,
                             ANDROID_LENS_OPTICAL_STABILIZATION_MODE, ANDROID_CONTROL_CAPTURE_INTENT,
                             ANDROID_CONTROL_VIDEO_STABILIZATION_MODE});
}

std::optional<uint8_t> GetSetting(const RequestPayload& request, Tag<uint8_t> tag) {
  return request.request_metadata() != nullptr ? request.request_metadata()->GetFirst(tag) : std::nullopt;
}

}  // namespace

StatusOr<std::shared_ptr<OisNode>> OisNode::Make(std::string_view name, const DeviceContext& device_context,
                                                 const CameraId& camera_id, const OisNodeSpec& spec) {
  const PerfTrace trace(0, "OisNode::Make");
  const std::string for_camera = " for camera_id:" + CameraIdToString(camera_id) + " from device_context.";
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.ois, device_context.GetController<OisController>(camera_id),
                   "OisNode failed to get OisController" << for_camera);
  ASSIGN_OR_RETURN(controllers.actuator, device_context.GetController<ActuatorController>(camera_id),
                   "OisNode failed to get ActuatorController" << for_camera);
  ASSIGN_OR_RETURN(controllers.motion_sensor, device_context.GetController<MotionSensorController>(),
                   "OisNode failed to get MotionSensorController from device_context.");
  ASSIGN_OR_RETURN(controllers.calibration_data, device_context.GetController<CalibrationDataController>(camera_id),
                   "OisNode failed to get CalibrationDataController" << for_camera);
  return std::make_shared<OisNode>(name, std::move(controllers), camera_id, spec);
}

OisNode::OisNode(std::string_view name, Controllers controllers, const CameraId& camera_id, const OisNodeSpec& spec)
    : Node(name, /*instance_parallelizable=*/true, {.should_start_first = true}),
      spec_(spec),
      controllers_(std::move(controllers)),
      camera_id_(camera_id),
      force_jitter_(kForceJitter.Get()),
      force_fast_centering_(kForceFastCentering.Get()),
      request_("request", ReadTags(), first_of_batch_),
      movie_angle_limit_(
          "movie_angle_limit",
          {.skip = spec.batch_size, .offset = -spec.batch_size, .acceptable_slack = WindowParams::kAlwaysReady}),
      request_update_group_("request_update_group", ReadTags(), first_of_batch_),
      ois_additional_offset_("ois_additional_offset", {.skip = spec.batch_size, .offset = -2 * spec.batch_size}) {
  CHECK_EQ(controllers_.ois->RequiresMovieAngleLimit(), spec.movie_angle_limit_mode != LimitMode::kOff);
  CHECK(!spec.enable_additional_offset || controllers_.ois->SupportOisAdditionalOffset());
  const bool limit_from_exposure = spec.movie_angle_limit_mode == LimitMode::kFromExposure;
  AddNamedInputGroup(kRequestGroup,
                     EnabledInputs({{&request_}, {&dpm_mode_}, {&movie_angle_limit_, limit_from_exposure}}),
                     {&metadata_});
  AddNamedInputGroup(
      kUpdateGroup,
      EnabledInputs({{&request_update_group_},
                     {&sensor_properties_},
                     {&ois_additional_offset_, spec.enable_additional_offset},
                     {&shutter_}}),
      {&generic_samples_},
      {.thread_config = {spec.critical_node_priority_enabled ? Priority::kRealtime : Priority::kNormal}});
  if (spec.enable_lens_performance_analyzer)
    AddNamedInputGroup("waiting_sampling_signal_group", {&synced_samples_}, {});
}

Status OisNode::StartImpl() {
  CHECK(ois_context_ == nullptr) << *this << " has ois context already. Start() might be called for twice";
  ASSIGN_OR_RETURN(const auto calibration, controllers_.calibration_data->GetOisCodePerDegreeCalibration());
  const ModuleSpec& module = camera_id_.GetModuleSpec();
  const bool is_main_camera = module.position == CameraPosition::kRear && module.lens_type == LensType::kNormal;
  const OisPowerUpRequest request = {.camera_id = camera_id_,
                                     .calibration = calibration,
                                     .initial_mode = is_main_camera ? OisMode::kStill : OisMode::kStandby,
                                     .enable_periodic_sampling = spec_.enable_periodic_sampling,
                                     .allow_async_stream_on = spec_.enable_async_stream_on,
                                     .orientation_sensitivity_profile = spec_.orientation_sensitivity_profile,
                                     .defer_power_down = true};
  ASSIGN_OR_RETURN(ois_context_, controllers_.ois->PowerUp(request));
  if (controllers_.ois->RequiresDeviceOrientation()) {
    orientation_ = controllers_.motion_sensor->GetDeviceOrientationContext().value_or(nullptr);
    if (orientation_ == nullptr) LOG(WARNING) << GetInstanceName() << " not able to get device orientation context.";
  }
  return OkStatus();
}

Status OisNode::StopImpl() {
  ois_context_.reset();
  orientation_.reset();
  power_mode_.Reset();
  sampling_window_.Reset();
  vsync_offset_ = 0;
  return OkStatus();
}

Status OisNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kRequestGroup) {
    NodeRun run(*this, inputs, request_);
    return run.Finish(ProcessRequest(run));
  }
  if (inputs.input_group_name == kUpdateGroup) {
    NodeRun run(*this, inputs, request_update_group_);
    return run.Finish(ProcessFrame(run));
  }
  NodeRun run(*this, inputs, synced_samples_);
  if (const OisSamplePacket* const packet = run.Get(synced_samples_)) {
    performance_analyzer().RecordOisSamples(camera_number_, run.frame_number(), packet->samples());
  }
  return run.Finish();
}

// A mode that cannot be set is reported as off.
Status OisNode::ProcessRequest(NodeRun& run) {
  power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return OkStatus();
  UpdateOrientation();
  const auto metadata = std::make_shared<CameraMetadataImplementation>();
  Status status;
  // A camera that hands over to its virtual sibling leaves it the stabiliser.
  if (!power_mode_.IsStandby() || GetSetting(*request, tags::kVirtualTransition) != 1) {
    const StatusOr<OisModeConfig> applied = controllers_.ois->SetMode(ChooseMode(run, *request));
    const bool on = applied.ok() && applied->mode != OisMode::kOff && applied->mode != OisMode::kStandby;
    UpdateMetadataOrDie(ANDROID_LENS_OPTICAL_STABILIZATION_MODE, uint8_t{on}, metadata.get());
    status = applied.status();
  }
  run.SendToBatch(metadata_, SharedMetadataSource(camera_id_, metadata));
  return status;
}

void OisNode::UpdateOrientation() {
  const auto samples = orientation_ != nullptr ? orientation_->GetDeviceOrientations(1) : nullptr;
  if (samples != nullptr && !samples->empty()) controllers_.ois->SetDeviceOrientation(samples->back().orientation);
}

OisModeConfig OisNode::ChooseMode(const NodeRun& run, const RequestPayload& request) const {
  if (power_mode_.IsStandby()) return {OisMode::kStandby};
  const std::optional<uint8_t> asked = GetSetting(request, ANDROID_LENS_OPTICAL_STABILIZATION_MODE);
  if (asked == ANDROID_LENS_OPTICAL_STABILIZATION_MODE_OFF) return {OisMode::kOff};
  if (asked > ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON) {
    LOG_EVERY_N_SEC(WARNING, 5) << GetInstanceName() << ": Failed to get valid stabilization mode.";
  }
  const std::optional<uint8_t> intent = GetSetting(request, ANDROID_CONTROL_CAPTURE_INTENT);
  if (intent != ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_RECORD &&
      intent != ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT) {
    return {OisMode::kStill};
  }
  return {OisMode::kMovie, ChooseAngleLimit(run)};
}

std::optional<MovieAngleLimit> OisNode::ChooseAngleLimit(const NodeRun& run) const {
  if (spec_.movie_angle_limit_mode == LimitMode::kOff) return std::nullopt;
  if (spec_.movie_angle_limit_mode == LimitMode::kLarge) return MovieAngleLimit::kLarge;
  if (spec_.movie_angle_limit_mode == LimitMode::kMedium) return MovieAngleLimit::kMedium;
  const OisAngleLimit* const limit = run.Get(movie_angle_limit_);
  return limit != nullptr ? std::min(MovieAngleLimit{limit->value}, MovieAngleLimit::kLarge) : MovieAngleLimit::kSmall;
}

Status OisNode::ProcessFrame(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_update_group_);
  if (request == nullptr) return OkStatus();
  const OisUpdateRequest update = MakeUpdate(run, *request);
  if (spec_.enable_lens_performance_analyzer) {
    performance_analyzer().RecordOisData(camera_number_, run.frame_number(),
                                         {GetCurrentBootTimeNanos(), update.actuator_raw_position});
  }
  RETURN_IF_ERROR(controllers_.ois->ForwardWhenNotStandby(update));
  if (!spec_.enable_periodic_sampling) return OkStatus();

  const std::optional<int64_t> start = UpdateVsync(run);
  const SensorProperties* const sensor = run.Get(sensor_properties_);
  if (!start || sensor == nullptr) return OkStatus();
  const auto interval =
      sampling_window_.Advance(*start, *start + ToInt64Nanoseconds(spec_.rolling_shutter_skew + sensor->exposure_time));
  if (!interval.ok()) return OkStatus();  // the frame before has had these samples
  ASSIGN_OR_RETURN(auto packet, ois_context_->QuerySamples(interval->from, interval->to));
  run.Send(generic_samples_, std::move(packet));
  return OkStatus();
}

OisUpdateRequest OisNode::MakeUpdate(const NodeRun& run, const RequestPayload& request) const {
  OisUpdateRequest update;
  if (const auto lens = controllers_.ois->UsesLensPosition() ? controllers_.actuator->ReadPosition() : std::nullopt) {
    update.actuator_raw_position = lens->dac;
    const StatusOr<RawFocusTarget> target = controllers_.actuator->ConvertFocusRequest(
        {.camera_id = camera_number_, .code = static_cast<int32_t>(lens->dac), .unit = kFocusUnitRaw});
    if (target.ok()) {
      update.focus_distance = target->focus_distance;
    } else {
      LOG_EVERY_N_SEC(ERROR, 5) << "Failed to convert actuator raw position value to focus distance: "
                                << target.status();
    }
  }
  update.jitter = force_jitter_ || GetSetting(request, tags::kOisJitter).value_or(0) != 0;
  if (const SensorProperties* const sensor = run.Get(sensor_properties_))
    update.sensor_temperature = sensor->temperature;
  if (const OisAdditionalOffset* const offset = run.Get(ois_additional_offset_))
    update.additional_offset = offset->offset;
  update.fast_centering =
      force_fast_centering_ || (spec_.enable_fast_centering_with_eis &&
                                GetSetting(request, ANDROID_CONTROL_VIDEO_STABILIZATION_MODE).value_or(0) != 0);
  return update;
}

// Gives the start of the frame's exposure, if that is known.
std::optional<int64_t> OisNode::UpdateVsync(const NodeRun& run) {
  const ShutterNotification* const shutter = run.Get(shutter_);
  const int64_t start = shutter != nullptr ? shutter->GetStartOfExposureTimestamp().value_or(-1) : -1;
  int64_t time = GetCurrentBootTimeNanos();
  if (start >= 0) {
    time = shutter->GetTimestamp().value_or(time);
    vsync_offset_ = shutter->GetOptionalTimeOrZero();
  } else {
    LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << ", frame_number: " << run.frame_number()
                             << ", shutter notification is not available. Update vsync with current boottime and "
                                "previous offset.";
  }
  controllers_.ois->AddOisTimestampPair({time - vsync_offset_, time});
  return start >= 0 ? std::optional(start) : std::nullopt;
}

}  // namespace rezaz
