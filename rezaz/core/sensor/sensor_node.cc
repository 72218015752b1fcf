#include "rezaz/core/sensor/sensor_node.h"

#include <algorithm>
#include <utility>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/sensor/sensor_mode_checks.h"
#include "rezaz/drivers/sensors/multisensor_context.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/qmis/qmis_fence.h"

namespace rezaz {
namespace {

using rezaz_api::SensorSyncRole;

constexpr Property<bool> kZavavPdSelect{"vendor.camera.debug.enable_hdr_select", false,
                                        "autofocus chooses the exposure that gives phase data in a zavav mode"};
constexpr Property<bool> kDodudPdSelect{"vendor.camera.debug.enable_dodud_pd_select", true,
                                        "autofocus chooses the gain of the phase pixels in a dodud mode"};
constexpr Property<bool> kVavuzadPdSelect{"vendor.camera.debug.enable_vavuzad_pd_select", false,
                                          "autofocus chooses the phase pixels in a vavuzad mode"};
constexpr Property<int32_t> kPipelineDelay{
    "vendor.camera.debug.sensor_pipeline_delay", -1,
    "frames from a decision of the 3A to its frame; negative: as the graph says"};

constexpr std::string_view kUpdateGroup = "shutter_notification_update_group";
constexpr Duration kLongFrame = Milliseconds(200);
constexpr int64_t kFramesInFlight = 7;  // so many later a long frame is over

MetadataAccessList RequestTags() {
  namespace tags = rezaz_vendor_tags;
  return MetadataAccessList({tags::kCaptureState, tags::kToggleZoomRequest, tags::kMulticamState,
                             tags::kSensorModeAttributes, tags::kSensorModeRegion, tags::kActivatedSensorCapabilities,
                             ANDROID_SENSOR_TEST_PATTERN_MODE, ANDROID_SENSOR_TEST_PATTERN_DATA,
                             ANDROID_CONTROL_AE_TARGET_FPS_RANGE, ANDROID_CONTROL_ZOOM_RATIO,
                             ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE});
}

WindowParams AllFrames(const SensorNodeConfig& config) {
  return {.size = config.frames_per_request, .skip = config.frames_per_request};
}
WindowParams FirstFrame(const SensorNodeConfig& config) { return {.skip = config.frames_per_request}; }
WindowParams FrameBefore(const SensorNodeConfig& config) { return {.skip = config.frames_per_request, .offset = -1}; }

FrameTypePattern RawImagePattern(rezaz_api::ExposureMode mode) {
  const FrameTypePattern::Formats formats = {HalPixelFormat::RAW10, HalPixelFormat::RAW12, HalPixelFormat::RAW16};
  return FrameTypePattern::ForImageSet(mode, formats).AddTransport(BufferTransport::kOnTheFly);
}

SensorSyncRole GetSyncRole(const SensorOpenRequirements& requirements, const SensorNodeConfig& config) {
  constexpr int32_t kLeadMode = 2;
  constexpr int32_t kFollowerMode = 3;
  if (!requirements.override_sensor_sync_mode) return SensorSyncRole::kNone;
  if (config.sensor_sync_mode == kLeadMode) return SensorSyncRole::kLead;
  return config.sensor_sync_mode == kFollowerMode ? SensorSyncRole::kFollower : SensorSyncRole::kNone;
}

bool IsRequired(const StatusOr<bool>& answer, const MultiSensorController& controller, std::string_view failure) {
  if (!answer.ok()) LOG(ERROR) << controller.GetName() << failure << answer.status();
  return answer.value_or(false);
}

std::shared_ptr<ActuatorController> FindActuator(std::string_view name, const DeviceContext& device_context,
                                                 const CameraId& camera) {
  const auto actuator = device_context.GetController<ActuatorController>(camera).value_or(nullptr);
  if (actuator == nullptr) {
    // No warning: a fixed lens has none.
    LOG(INFO) << name << " SensorNode doesn't have actuator controller";
  } else {
    LOG(VERBOSE) << name << " SensorNode find actuator controller " << actuator->GetName();
  }
  return actuator;
}

}  // namespace

struct SensorNode::OpenedSensor {
  std::shared_ptr<MultiSensorController> controller;
  std::shared_ptr<CalibrationDataController> calibration;
  std::shared_ptr<PowerThrottleController> throttle;
  std::shared_ptr<ActuatorController> actuator;  // may be null
  const CameraCharacteristics* characteristics = nullptr;
  std::unique_ptr<MultiSensorContext> context;
  rezaz_api::SensorModeInfo mode;
  rezaz_api::SensorStaticProperties properties;
  ImageFormat format;

  // The sensor wants them, and the graph can give them.
  bool white_balance_gains_required = false;
  bool remosaic_white_balance_gains_required = false;
  bool xtc_lens_position_required = false;
};

StatusOr<std::shared_ptr<SensorNode>> SensorNode::Make(std::string_view name, const DeviceContext& device_context,
                                                       const SensorOpenRequirements& requirements,
                                                       const SensorNodeConfig& config) {
  CHECK(requirements.camera_id.has_value());
  const CameraId& camera = *requirements.camera_id;
  const PerfTrace trace(0, [&] { return "SensorNode::Make_" + CameraIdToString(camera); });
  OpenedSensor sensor;
  ASSIGN_OR_RETURN(sensor.controller, device_context.GetController<MultiSensorController>(camera),
                   name << " SensorNode failed to get SensorController");
  ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   name << " SensorNode failed to get ModelSpecificDataController");
  ASSIGN_OR_RETURN(sensor.calibration, device_context.GetController<CalibrationDataController>(camera),
                   name << " SensorNode failed to get calibration_data_controller");
  ASSIGN_OR_RETURN(sensor.throttle, device_context.GetController<PowerThrottleController>(),
                   name << " SensorNode failed to get PowerThrottleController for " << CameraIdToString(camera));
  if (config.need_actuator_controller) sensor.actuator = FindActuator(name, device_context, camera);
  ASSIGN_OR_RETURN(sensor.characteristics, model_data->GetCameraCharacteristics(camera));

  MultiSensorController& sensors = *sensor.controller;
  ASSIGN_OR_RETURN(sensor.context, sensors.OpenCameraContext(requirements));
  ASSIGN_OR_RETURN(sensor.mode, sensors.GetSensorMode(camera));
  ASSIGN_OR_RETURN(sensor.properties, sensors.GetSensorProperties(camera));
  ASSIGN_OR_RETURN(sensor.format, SensorFrameDescriber::GetImageFormat(sensor.mode));
  RETURN_IF_ERROR(sensor.context->LoadCalibrationData(*sensor.calibration));
  CheckModeFitsGraph(name, sensor.mode, requirements, config);

  constexpr std::string_view kNoAnswerOnGains = " failed to get if white balance gains are required, ";
  sensor.white_balance_gains_required = config.has_white_balance_gains_input &&
                                        IsRequired(sensors.RequireWhiteBalanceGains(camera), sensors, kNoAnswerOnGains);
  sensor.remosaic_white_balance_gains_required =
      config.has_remosaic_white_balance_gains_input &&
      IsRequired(sensors.RequireRemosaicWhiteBalanceGains(camera), sensors, kNoAnswerOnGains);
  sensor.xtc_lens_position_required =
      config.need_actuator_controller &&
      IsRequired(sensors.RequireXtcLensPosition(camera), sensors, " failed to get if xtc lens position is required, ");
  return std::make_shared<SensorNode>(name, std::move(sensor), requirements, config);
}

SensorNode::SensorNode(std::string_view name, OpenedSensor sensor, const SensorOpenRequirements& requirements,
                       const SensorNodeConfig& config)
    : Node(name),
      config_(config),
      requirements_(requirements),
      sensor_controller_(sensor.controller),
      calibration_data_controller_(sensor.calibration),
      sensor_mode_(std::move(sensor.mode)),
      static_properties_(std::move(sensor.properties)),
      enable_sensor_setting_log_(kEnableSensorSettingLog.Get()),
      request_("request", RequestTags(), AllFrames(config)),
      exposure_config_("config", FirstFrame(config)),
      white_balance_gains_("white_balance_gains", FrameBefore(config)),
      remosaic_white_balance_gains_("remosaic_white_balance_gains", FrameBefore(config)),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), FirstFrame(config)),
      frontend_nodes_ready_to_process_("frontend_nodes_ready_to_process", AllFrames(config)),
      sparse_pd_config_("sparse_pd_config", FirstFrame(config)),
      zavav_pd_config_("zavav_pd_config", FirstFrame(config)),
      dodud_pd_config_("dodud_pd_config", FirstFrame(config)),
      vavuzad_pd_config_("vavuzad_pd_config", FirstFrame(config)),
      previous_setting_effective_frame_override_("previous_setting_effective_frame_override", FrameBefore(config)),
      fe_sensor_sync_info_("fe_sensor_sync_info", FrameBefore(config)),
      previous_shutter_notification_updated_("previous_shutter_notification_updated", FrameBefore(config)),
      actuator_position_("actuator_position", {.skip = config.frames_per_request, .acceptable_slack = 1}),
      lens_settlement_time_("lens_settlement_time", FirstFrame(config)),
      setting_effective_frame_override_("setting_effective_frame_override", FirstFrame(config)),
      shutter_notification_("shutter_notification", request_),
      properties_("properties", request_),
      sensor_start_fence_("sensor_start_fence", request_),
      sensor_stop_fence_("sensor_stop_fence", request_),
      raw_otf_set_("raw_otf_set", request_, RawImagePattern(config.exposure_mode)),
      dump_data_("dump_data", request_),
      metadata_("metadata", request_),
      shutter_notification_updated_("shutter_notification_updated", setting_effective_frame_override_),
      power_mode_(*requirements.camera_id, sensor.throttle),
      settings_builder_(GetSyncRole(requirements, config), sensor.remosaic_white_balance_gains_required),
      describer_(sensor.format, sensor_mode_, *sensor.characteristics, requirements, config),
      sensor_context_(std::move(sensor.context)) {
  if (sensor.xtc_lens_position_required) {
    xtc_lens_position_.emplace(std::string(name), *requirements.camera_id, *sensor.calibration, sensor.actuator,
                               enable_sensor_setting_log_);
  }
  DeclareGroups(sensor);
  ConfigureView(sensor);
  if (config.sensor_stop_fence_enabled) LOG(INFO) << name << " support sensor stop fence";
  if (requirements.override_sensor_sync_mode) {
    LOG(INFO) << name << " Override sensor sync mode set to: " << EnumToValue(GetSyncRole(requirements, config));
  }
  LOG(INFO) << name << ": CPU affinity setting: " << CpuAffinityToString(config.cpu_affinity);
}

void SensorNode::DeclareGroups(const OpenedSensor& sensor) {
  const auto selects_pd = [&](bool in_mode, const Property<bool>& property, std::string_view text) {
    const bool selects = config_.has_af_node && in_mode && property.Get();
    if (selects) LOG(INFO) << GetInstanceName() << text;
    return selects;
  };
  const bool is_vavuzad_mode = sensor_mode_.post_process == rezaz_api::kPostProcessVavuzad;
  const bool has_feedback = requirements_.setting_effective_frame_override_enabled;
  const SchedulingParams scheduling = {.thread_config = {Priority::kRealtime, config_.cpu_affinity},
                                       .push_mode = PushToQueueMode::kWakeThread};
  AddInputGroup(
      EnabledInputs({
          {&request_},
          {&exposure_config_},
          {&dpm_mode_},
          {&frontend_nodes_ready_to_process_},
          {&white_balance_gains_, sensor.white_balance_gains_required},
          {&remosaic_white_balance_gains_, sensor.remosaic_white_balance_gains_required},
          {&sparse_pd_config_, config_.has_af_node && sensor_mode_.output.sparse_pd.has_value()},
          {&zavav_pd_config_, selects_pd(config_.zavav_enabled, kZavavPdSelect, " supports zavav pd select")},
          {&dodud_pd_config_, selects_pd(requirements_.is_dodud_enabled, kDodudPdSelect, " supports dodud pd select")},
          {&vavuzad_pd_config_, selects_pd(is_vavuzad_mode, kVavuzadPdSelect, " supports vavuzad pd select")},
          {&previous_setting_effective_frame_override_, has_feedback},
          {&previous_shutter_notification_updated_, has_feedback},
          {&fe_sensor_sync_info_, config_.fe_sensor_sync_enabled},
          {&actuator_position_, sensor.xtc_lens_position_required},
          {&lens_settlement_time_, config_.lens_settlement_time_enabled},
      }),
      EnabledOutputs({
          {&raw_otf_set_},
          {&properties_},
          {&shutter_notification_},
          {&dump_data_, config_.dump_data_enabled},
          {&sensor_start_fence_, config_.fe_sensor_sync_enabled},
          {&sensor_stop_fence_, config_.sensor_stop_fence_enabled},
          {&metadata_, config_.metadata_output_enabled},
      }),
      scheduling);
  if (has_feedback) {
    AddNamedInputGroup(kUpdateGroup, {&setting_effective_frame_override_}, {&shutter_notification_updated_},
                       scheduling);
  }
}

void SensorNode::ConfigureView(const OpenedSensor& sensor) {
  view_.sensor_properties.SetOutput(properties());
  view_.raw_otf_set.SetOutput(raw_otf_set());
  view_.sensor_start_fence.SetOutput(sensor_start_fence());
  view_.sensor_stop_fence.SetOutput(sensor_stop_fence());
  view_.sensor_dump_data.SetOutput(dump_data());
  view_.shutter_notification.SetOutput(shutter_notification());
  view_.metadata.SetOutput(metadata());
  const int32_t forced_delay = kPipelineDelay.Get();
  view_.pipeline_delay =
      forced_delay >= 0 ? forced_delay : std::max(sensor_mode_.pipeline_delay, config_.minimum_pipeline_delay);
  view_.sensor_mode = &sensor_mode_;
  view_.static_properties = &static_properties_;
  view_.color_filter_arrangement = sensor.characteristics->sensor.info.color_filter_arrangement;
  view_.sensor_crop = describer_.sensor_crop();
  view_.remosaic_white_balance_gains_required = sensor.remosaic_white_balance_gains_required;
}

SensorNode::~SensorNode() {
  LOG(INFO) << GetInstanceName() << " Releasing sensor context.";
  ReleaseContext();
}

std::shared_ptr<SensorNodeView> SensorNode::GetView(const std::shared_ptr<SensorNode>& sensor_node) {
  return {sensor_node, &sensor_node->view_};
}

InputProxy SensorNode::GetActuatorPositionInput() {
  CHECK(config_.has_af_node);
  return Proxy(actuator_position_);
}

// Start, stop and flush.

Status SensorNode::StartImpl() {
  const CameraId& camera = *requirements_.camera_id;
  LOG(INFO) << GetInstanceName() << " SensorNode starting for sensor: " << sensor_mode_.name
            << ", camera: " << CameraIdToString(camera);
  if (sensor_context_ == nullptr) RETURN_IF_ERROR(AcquireContext());
  describer_.ReadCalibration(GetInstanceName(), *calibration_data_controller_);
  performance_analyzer().SetCameraFlag(camera.GetVorivuCameraHalIdDeprecated(), requirements_.request_binning_mode);
  sensor_context_->SetPerformanceAnalyzer(performance_analyzer());
  power_mode_.Reset();
  return OkStatus();
}

Status SensorNode::StopImpl() {
  if (sensor_context_ == nullptr) return OkStatus();  // its start has failed
  sensor_context_->SetPerformanceAnalyzer(CpaHandle());
  const Status standby =
      sensor_context_->UpdatePowerMode(PowerMode::kStandby, MultiSensorContext::kNoFrame, {}).status();
  // A sensor that does not stop loses its power, so that the next start finds it at rest all the same.
  if (!standby.ok()) LOG(ERROR) << GetInstanceName() << " " << standby;
  if (!standby.ok() || config_.acquire_context_at_start) {
    LOG(INFO) << GetInstanceName() << " Releasing sensor context in node stop.";
    ReleaseContext();
  }
  stream_ = {};
  settings_builder_.Reset();
  flush_mark_frame_number_ = -1;
  recent_long_frame_ = false;
  return OkStatus();
}

Status SensorNode::AcquireContext() {
  LOG(INFO) << GetInstanceName() << " Acquiring sensor context in node start.";
  const Time start = SensorNow();
  ASSIGN_OR_RETURN(std::unique_ptr<MultiSensorContext> context, sensor_controller_->OpenCameraContext(requirements_));
  LOG(INFO) << GetInstanceName() << " Sensor context acquire, spent " << SensorNow() - start;
  RETURN_IF_ERROR(context->LoadCalibrationData(*calibration_data_controller_));
  MutexLock lock(context_mutex_);
  sensor_context_ = std::move(context);
  return OkStatus();
}

void SensorNode::ReleaseContext() {
  const Time start = SensorNow();
  std::unique_ptr<MultiSensorContext> context;
  {
    MutexLock lock(context_mutex_);
    context = std::move(sensor_context_);
  }
  context = nullptr;
  LOG(INFO) << GetInstanceName() << " Sensor context released, spent " << SensorNow() - start;
}

void SensorNode::Flush(const FlushMarks& marks) {
  uint32_t request_id = 0;
  if (const auto mark = marks.find(request_.GetTimeDomain()); mark != marks.end()) {
    flush_mark_frame_number_ = mark->second.frame_number;
    request_id = mark->second.request_number;
    LOG(INFO) << GetInstanceName() << " flush called with flush_mark at request: " << request_id;
  }
  sensor_controller_->ReleaseLatestRequest(*requirements_.camera_id);
  MutexLock lock(context_mutex_);
  if (sensor_context_ == nullptr) return;
  const Status status = sensor_context_->Flush(recent_long_frame_.exchange(false), request_id);
  if (!status.ok()) LOG(ERROR) << *this << ": error during Flush: " << status;
}

// Runs.

Status SensorNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kUpdateGroup) {
    NodeRun run(*this, inputs, setting_effective_frame_override_);
    UpdateShutterNotifications(run);
    return run.Finish();
  }
  NodeRun run(*this, inputs, request_);
  const DpmFrame& dpm = DpmFrame::From(run.GetFrame(dpm_mode_), __func__);
  // A dropped request counts too: other cameras may wait until this one has settings for it.
  const uint32_t request_id = dpm.update_info().framework_request_id;
  stream_.request_id = request_id != UINT32_MAX ? request_id : stream_.request_id + 1;
  if (power_mode_.Update(dpm) == PowerMode::kStandby) {
    StandBy(run, dpm);
    return OkStatus();
  }
  run.Drop(sensor_stop_fence_, run.batch_size() - 1);
  return run.Finish(ServeRequest(run, dpm));
}

void SensorNode::StandBy(NodeRun& run, const DpmFrame& dpm) {
  StandbyRequest standby = {.request_id = stream_.request_id};
  if (config_.sensor_stop_fence_enabled) {
    if (!sensor_context_->SkipsStopFence(dpm.update_info())) standby.stop_fence = sensor_context_->GetStopFence();
    if (standby.stop_fence != nullptr) run.Send(sensor_stop_fence_, SensorStreamFence{standby.stop_fence});
    standby.is_incomplete_request = run.Get(request_) == nullptr;
    if (standby.is_incomplete_request) {
      LOG(INFO) << "sensor update to standby got incomplete_request on frame " << run.frame_number() << " request "
                << stream_.request_id;
    }
  }
  run.Finish().IgnoreError();
  stream_.pending_sensor_results.clear();  // their frame counts end with the stream

  const Status status =
      sensor_context_->UpdatePowerMode(PowerMode::kStandby, run.frame_number(), dpm.update_info(), standby).status();
  if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " tries again with the next frame: " << status;
}

Status SensorNode::ServeRequest(NodeRun& run, const DpmFrame& dpm) {
  const int64_t frame_number = run.frame_number();
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) {
    LOG(INFO) << GetInstanceName() << " SensorNode producing drops due to frame request drop on frame " << frame_number
              << " request: " << stream_.request_id;
    sensor_context_->NotifyRequestDropped(stream_.request_id, /*multicam_state=*/nullptr);
    return OkStatus();
  }
  const CameraMetadata* const metadata = request->request_metadata().get();
  NoteMulticamState(metadata);
  settings_builder_.NoteRequest(metadata);
  const MulticamState* const multicam_state = stream_.multicam_state ? &*stream_.multicam_state : nullptr;
  if (IsFlushed(frame_number)) {
    sensor_context_->NotifyRequestDropped(stream_.request_id, multicam_state);
    return OkStatus();
  }

  const ExposureConfig* const exposure = run.Get(exposure_config_);
  const Status applied =
      exposure != nullptr ? ApplySettings(run, *exposure, GatherSideInputs(run, metadata, dpm), dpm) : OkStatus();
  if (exposure == nullptr || !applied.ok()) sensor_context_->NotifyRequestDropped(stream_.request_id, multicam_state);
  // Without settings there is nothing to switch the running sensor with.
  if (exposure == nullptr && dpm.update_info().is_virtual_transition) return OkStatus();
  if (applied.code() == StatusCode::kNotFound) {
    LOG(WARNING) << GetInstanceName() << " Sensor to drop frame " << frame_number << " request " << stream_.request_id
                 << " due to late configuration: " << applied;
    return OkStatus();
  }
  RETURN_IF_ERROR(applied) << "Error processing config frame";

  const PendingSensorResult* const result = FindResult(frame_number);
  RETURN_IF_ERROR(PublishFrameOutputs(run, result)) << "Error processing sensor request frame " << frame_number;
  // Until it is told a mode, a camera does not claim a sensor that runs for its sibling.
  const bool is_streaming = result != nullptr && result->properties->is_streaming;
  if (!is_streaming || power_mode_.mode() != PowerMode::kUndefined) RequestStreamOn(run, dpm);
  if (!requirements_.setting_effective_frame_override_enabled) ForgetResultsBefore(frame_number);
  return OkStatus();
}

void SensorNode::NoteMulticamState(const CameraMetadata* request) {
  std::optional<MulticamState>& held = stream_.multicam_state;
  if (request != nullptr && !request->GetEntryData<uint8_t>(rezaz_vendor_tags::kMulticamState).empty()) {
    if (const StatusOr<MulticamState> state = GetMulticamState(*request); state.ok()) {
      held = *state;
      return;
    }
  }
  if (held.has_value()) held->enable_framesync = 0;  // no peer is known to have this request
}

bool SensorNode::IsFlushed(int64_t frame_number) {
  const int64_t mark = flush_mark_frame_number_;
  if (frame_number > mark) return false;
  LOG(INFO) << GetInstanceName() << " Sensor to drop frame " << frame_number << " request " << stream_.request_id
            << " due to flush at flush mark frame number " << mark;
  return true;
}

SensorSideInputs SensorNode::GatherSideInputs(const NodeRun& run, const CameraMetadata* request,
                                              const DpmFrame& dpm) const {
  const std::optional<float> fps_limit =
      power_mode_.Ask(ThrottleFeature::kGlobalFrameRate, run.frame_number(), request).frame_rate_limit();
  const ActuatorPosition* const lens = run.Get(actuator_position_);
  return {
      .white_balance = run.Get(white_balance_gains_),
      .remosaic_white_balance = run.Get(remosaic_white_balance_gains_),
      .sparse_pd = run.Get(sparse_pd_config_),
      .zavav_pd = run.Get(zavav_pd_config_),
      .dodud_pd = run.Get(dodud_pd_config_),
      .vavuzad_pd = run.Get(vavuzad_pd_config_),
      .previous_override = run.Get(previous_setting_effective_frame_override_),
      .fe_sensor_sync = run.Get(fe_sensor_sync_info_),
      .lens_settling = run.Get(lens_settlement_time_),
      .lens_position = lens != nullptr ? xtc_lens_position_->Convert(*lens, run.frame_number()) : std::nullopt,
      .thermally_throttled = fps_limit.has_value() && *fps_limit < requirements_.frame_rate_range.max,
      .is_virtual_transition = dpm.update_info().is_virtual_transition,
  };
}

Status SensorNode::ApplySettings(const NodeRun& run, const ExposureConfig& exposure, const SensorSideInputs& side,
                                 const DpmFrame& dpm) {
  const int64_t frame_number = run.frame_number();
  // A frame may be far longer than its exposure, and keeps the next one waiting all the same.
  const int64_t frame_time_ns = std::max(exposure.exposure_time_ns, exposure.frame_time_ns.value_or(0));
  if (Nanoseconds(frame_time_ns) > kLongFrame) stream_.last_long_frame = frame_number;
  recent_long_frame_ = stream_.last_long_frame && frame_number - *stream_.last_long_frame < kFramesInFlight;

  const SensorRequest request = {.frame_number = frame_number,
                                 .batch_size = run.batch_size(),
                                 .request_id = stream_.request_id,
                                 .multicam_state = stream_.multicam_state ? &*stream_.multicam_state : nullptr,
                                 .transition_info = dpm.update_info(),
                                 .virtual_transitions = GetVirtualTransitionCameraInfo(dpm)};
  ASSIGN_OR_RETURN(SensorResult result,
                   sensor_context_->ProcessRequest(request, settings_builder_.Build(exposure, side)));
  auto properties = std::make_shared<SensorProperties>(std::move(result.properties));
  describer_.Complete(exposure, *properties);
  stream_.pending_sensor_results.push_back(
      {frame_number, std::move(properties), std::move(result.shutter_notifications)});
  return OkStatus();
}

const SensorNode::PendingSensorResult* SensorNode::FindResult(int64_t frame_number) const {
  const auto& results = stream_.pending_sensor_results;
  const auto later = std::ranges::upper_bound(results, frame_number, {}, &PendingSensorResult::frame_number);
  return later != results.begin() ? &*std::prev(later) : nullptr;
}

void SensorNode::ForgetResultsBefore(int64_t frame_number) {
  auto& results = stream_.pending_sensor_results;
  while (results.size() > 1 && results[1].frame_number <= frame_number) results.pop_front();
}

Status SensorNode::PublishFrameOutputs(NodeRun& run, const PendingSensorResult* result) {
  // A request without an exposure gets the properties of the one before, but no shutter.
  const std::shared_ptr<SensorProperties> properties = result != nullptr ? result->properties : nullptr;
  const bool has_shutters = result != nullptr && result->frame_number == run.frame_number();
  int32_t requested_frames = 0;
  for (int32_t i = 0; i < run.batch_size(); ++i) requested_frames += run.Get(request_, i) != nullptr;
  if (has_shutters && requested_frames == 1) {
    ShutterNotification& only = *result->shutter_notifications.front();
    only.SetFrameDuration(only.frame_duration() * run.batch_size());
  }

  for (int32_t i = 0; i < run.batch_size(); ++i) {
    if (run.Get(request_, i) == nullptr) continue;
    const std::shared_ptr<ShutterNotification> shutter = has_shutters ? result->shutter_notifications[i] : nullptr;
    ASSIGN_OR_RETURN(RawImageSet images, describer_.MakeRawImages(shutter));
    run.Send(raw_otf_set_, std::move(images), i);
    if (config_.dump_data_enabled) {
      run.Send(dump_data_, describer_.MakeDump(properties != nullptr ? *properties : SensorProperties()), i);
    }
    if (properties != nullptr && enable_sensor_setting_log_ && config_.publish_flash_state) {
      LOG(INFO) << GetInstanceName() << "; frame_number = " << run.frame_number(i)
                << "; request_id = " << stream_.request_id
                << "; flash_status = " << (properties->flash_status != 0 ? "On" : "Off")
                << "; exposure_time = " << properties->exposure_time;
    }
    run.Send(metadata_, describer_.mode_metadata(), i);
    run.Send(properties_, properties, i);
    run.Send(shutter_notification_, shutter, i);
  }
  for (OutputPort* port : std::initializer_list<OutputPort*>{&raw_otf_set_, &dump_data_, &metadata_, &properties_,
                                                             &shutter_notification_}) {
    run.Drop(*port, run.batch_size() - 1);
  }
  return OkStatus();
}

void SensorNode::RequestStreamOn(NodeRun& run, const DpmFrame& dpm) {
  LOG(VERBOSE) << sensor_mode_.name << " stream on at request " << stream_.request_id << " frame number "
               << run.frame_number();
  const StatusOr<std::shared_ptr<QmisFence>> start_fence =
      sensor_context_->UpdatePowerMode(PowerMode::kNormal, run.frame_number(), dpm.update_info());
  if (!start_fence.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << GetInstanceName() << " tries again with the next frame: " << start_fence.status();
    return;
  }
  if (*start_fence == nullptr || !config_.fe_sensor_sync_enabled) return;
  run.Send(sensor_start_fence_, SensorStreamFence{*start_fence});
  LOG(INFO) << GetInstanceName() << " Sensor start fence created at frame " << run.frame_number() << " request "
            << stream_.request_id;
}

void SensorNode::UpdateShutterNotifications(NodeRun& run) {
  const PendingSensorResult* const result = FindResult(run.frame_number());
  if (result == nullptr || result->frame_number != run.frame_number()) {
    LOG(INFO) << GetInstanceName() << " Missing sensor results for frame " << run.frame_number();
  } else {
    const SettingEffectiveFrameOverride* const effective = run.Get(setting_effective_frame_override_);
    if (effective != nullptr && effective->sensor_frame_count.has_value()) {
      int64_t count = *effective->sensor_frame_count;
      for (const auto& shutter : result->shutter_notifications) shutter->SetSensorFrameCount(count++);
    }
    sensor_context_->CleanupPendingShutter(result->shutter_notifications);
  }
  ForgetResultsBefore(run.frame_number());
  run.SendToBatch(shutter_notification_updated_, ReadySignal{true});
}

}  // namespace rezaz
