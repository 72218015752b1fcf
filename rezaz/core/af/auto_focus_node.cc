#include "rezaz/core/af/auto_focus_node.h"

#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/tof/tof_controller.h"
#include "rezaz/core/node_utils/batch_results.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/lens_characteristics.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/core/node_utils/three_a_inputs.h"
#include "rezaz/drivers/sensors/pdaf_calibration_choice.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using Record = AfSynchronizedInput;

constexpr Property<bool> kTimingLogs{"vendor.camera.debug.enable_af_timing_debug_logs", false,
                                     "logs each ranging result that focus gets"};

constexpr std::string_view kModeUpdatingGroup = "mode_updating_group";
constexpr uint8_t kFocusMetric = 3;
constexpr size_t kExpectedResultEntries = 20;

// The bits of AfInput::throttled_features.
constexpr uint32_t kPhaseDetectionThrottled = 1;
constexpr std::pair<ThrottleFeature, uint32_t> kThrottleBits[] = {
    {ThrottleFeature::kPhaseDetection, kPhaseDetectionThrottled},
    {ThrottleFeature::kLdaf, 2},
    {ThrottleFeature::kRoiTracker, 4},
    {ThrottleFeature::kThreeA, 8},
};

WindowParams Lagging(const ThreeAInputWindowConfig& config, int32_t batches, int32_t slack = 0) {
  WindowParams window = MakeSlidingWindowParams(config).WithOffset(-batches);
  window.acceptable_slack = slack;
  return window;
}

// The same, but by a number of frames that does not shrink when the sensor leaves frames out.
WindowParams LaggingFixed(const ThreeAInputWindowConfig& config, int32_t batches, int32_t slack = 0) {
  WindowParams window = Lagging(config, batches, slack);
  window.offset = window.offset.GetValue();
  return window;
}

StatusOr<AutoFocusNode::Controllers> FindControllers(std::string_view name, const DeviceContext& device,
                                                     const CameraId& camera) {
  const std::string for_camera = " for camera_id(" + CameraIdToString(camera) + ") from device_context.";
  AutoFocusNode::Controllers controllers;
  ASSIGN_OR_RETURN(controllers.focus, device.GetController<AutoFocusController>(),
                   name << " failed to get AutoFocusController from device_context.");
  ASSIGN_OR_RETURN(controllers.model_specific_data, device.GetController<ModelSpecificDataController>(),
                   name << " failed to get ModelSpecificDataController from device_context.");
  ASSIGN_OR_RETURN(controllers.calibration_data, device.GetController<CalibrationDataController>(camera),
                   name << " failed to get CalibrationDataController" << for_camera);
  ASSIGN_OR_RETURN(controllers.motion_sensor, device.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorController" << for_camera);
  ASSIGN_OR_RETURN(controllers.power_throttle, device.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController" << for_camera);
  ASSIGN_OR_RETURN(controllers.eco, device.GetController<EcoController>(), name << " failed to get EcoController");
  if (camera.GetModuleSpec().position == CameraPosition::kRear && kEnableRangingSensor.Get()) {
    controllers.tof = device.GetController<TofController>().value_or(nullptr);
    if (controllers.tof == nullptr) {
      LOG(INFO) << "instance_name = " << name << " failed to get TofController from device_context.";
    }
  }
  return controllers;
}

// Of each distance the first map in the calibrations of the mode's type.
std::map<PdafDccDistance, PdafDccData> SelectDcc(std::string_view name,
                                                 const std::vector<PdafCalibration>& calibrations,
                                                 const rezaz_api::SensorModeInfo& mode, const CameraId& camera) {
  using enum PdafDccDistance;
  const bool has_one_type =
      camera.GetModuleSpec().lens_type == LensType::kTele && mode.name.find("MIRVEL") != std::string::npos;
  const PdDataType type = has_one_type ? PdDataType::kVbin : GetPdafCalibrationType(mode);
  std::map<PdafDccDistance, PdafDccData> selected;
  for (const PdafCalibration& calibration : calibrations) {
    for (const PdafDccDistance distance : {kNormal, kMacro, kInfinity}) {
      if (calibration.pd_data_type != type || !calibration.dcc.contains(distance)) continue;
      LOG(INFO) << name << " dcc data type: " << distance;
      selected.try_emplace(distance, calibration.GetDcc(distance));
    }
  }
  return selected;
}

uint32_t GetStatsSources(const AutoFocusInputSpec& spec) {
  const uint32_t dense = (spec.enable_hw_pdaf ? kAfStatsHwPdaf : 0U) | (spec.enable_sw_pdaf ? kAfStatsSwPdaf : 0U);
  return (spec.enable_cdaf ? kAfStatsCdaf : 0U) | (spec.enable_sparse_pdaf ? kAfStatsSparsePdaf : dense);
}

void AddContrast(Record& record, const CdafRoiStatsSet& contrast) { record.cdaf_roi_stats = contrast.stats; }
void AddBrightness(Record& record, const ExposureStats& stats) { record.exposure_stats = CopyBundledPayloads(&stats); }
void AddCrop(Record& record, const CropRoi& crop) { record.crop_roi = crop.rect; }

void AddExposureData(Record& record, const AeFrameData& data) {
  record.brightness = data.brightness;
  record.algo_result = data.algo_result;
  record.ltm_exposure = data.ltm_exposure;
  record.led = data.led;
  record.tone_mapping = data.tone_mapping;
}

void AddMoon(Record& record, const MoonDetectionResult& moon) {
  record.moon_detection_result = std::make_shared<uint8_t>(moon.detected);
}

void AddShutter(Record& record, const ShutterNotification& shutter, const Frame& frame) {
  AddShutterTimes()(record, shutter, frame);
  if (record.soe_timestamp) record.vsync_offset = shutter.GetOptionalTimeOrZero();
}

void AddSaliencyNumber(Record& record, const SaliencyData&, const Frame& frame) {
  record.saliency_frame_number = frame.GetAbsoluteFrameNumber();
}

}  // namespace

StatusOr<std::shared_ptr<AutoFocusNode>> AutoFocusNode::Make(std::string_view name, const DeviceContext& device_context,
                                                             const AutoFocusInputSpec& input_spec,
                                                             const CameraId& camera_id) {
  const PerfTrace trace(0, "AutoFocusNode::Make");
  const int32_t batch_size = input_spec.batch_size;
  CHECK(input_spec.enable_cdaf || input_spec.enable_sparse_pdaf) << name << " has no statistics";
  CHECK(!input_spec.crop_raw_enabled || batch_size == 1) << "crop raw is not supported at batch mode";
  ASSIGN_OR_RETURN(Controllers controllers, FindControllers(name, device_context, camera_id));
  const StatsWindowParams af_params =
      controllers.focus->GetAfParams(camera_id.GetModuleSpec().RealCounterpart(), batch_size);
  CHECK_GT(af_params.stats_window_size, 0);
  const ThreeAInputWindowConfig window = {batch_size, input_spec.sensor_pipeline_delay, af_params.window_mode,
                                          (af_params.stats_window_size + batch_size - 1) / batch_size * batch_size};
  return std::make_shared<AutoFocusNode>(name, std::move(controllers), input_spec, window, camera_id);
}

AutoFocusNode::AutoFocusNode(std::string_view name, Controllers controllers, const AutoFocusInputSpec& input_spec,
                             const ThreeAInputWindowConfig& window, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/true, {.should_start_first = true}),
      input_spec_(input_spec),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      enable_af_timing_debug_logs_(kTimingLogs.Get()),
      request_for_mode_updating_("request_for_mode_updating", {.skip = window.period}),
      request_("request", {.skip = window.period}),
      throttle_control_("throttle_control", {.skip = window.period}),
      actuator_statistics_("actuator_statistics", {.skip = window.period}),
      cdaf_roi_stats_set_("cdaf_roi_stats_set", Lagging(window, window.delay)),
      cdaf_window_stats_set_("cdaf_window_stats_set", Lagging(window, window.delay + 1)),
      hw_pdaf_stats_("hw_pdaf_stats", Lagging(window, window.delay + 1)),
      sw_pdaf_stats_("sw_pdaf_stats", LaggingFixed(window, 1)),
      sparse_pdaf_stats_("sparse_pdaf_stats", Lagging(window, window.delay + 1)),
      exposure_stats_set_("exposure_stats_set", Lagging(window, window.delay + 1)),
      motion_stats_("motion_stats", Lagging(window, window.delay + 1)),
      ae_frame_data_("ae_frame_data", Lagging(window, 1)),
      ae_exposure_config_("ae_exposure_config", Lagging(window, 1)),
      moon_detection_result_("moon_detection_result", Lagging(window, 1)),
      awb_telemetry_("awb_telemetry", Lagging(window, 1)),
      sensor_properties_("sensor_properties", Lagging(window, window.delay)),
      shutter_notification_("shutter_notification", Lagging(window, window.delay)),
      crop_roi_("crop_roi", MakeSlidingWindowParams(window)),
      saliency_data_("saliency_data", LaggingFixed(window, window.delay + 1, window.period)),
      af_roi_tracking_data_("af_roi_tracking_data", LaggingFixed(window, window.delay + 1, window.period)),
      zir_roi_tracking_data_("zir_roi_tracking_data", LaggingFixed(window, window.delay + 1, window.period)),
      swfv_data_("swfv_data", LaggingFixed(window, 1)),
      aligned_input_("aligned_detection_and_segmentation", Lagging(window, window.delay + 1, window.period)),
      exchange_("af", camera_id.GetVorivuCameraHalIdDeprecated(), window.period, request_) {
  CHECK_LE(cdaf_roi_stats_set_.window_params().size, controllers_.focus->GetMaxMotionSensorWindowSize());
  AddNamedInputGroup(kModeUpdatingGroup, {&request_for_mode_updating_}, {}, {.thread_config = {Priority::kHigh}});
  const bool realtime = input_spec.realtime_scheduling;
  AddNamedInputGroup(
      kAlgorithmGroup, GetEnabledInputs(), GetEnabledOutputs(),
      {.thread_config = {realtime ? Priority::kRealtime : Priority::kHigh},
       .push_mode = realtime || input_spec.wake_thread ? PushToQueueMode::kWakeThread : PushToQueueMode::kNormal},
      kFocusMetric);
}

AutoFocusNode::~AutoFocusNode() = default;

std::vector<InputPort*> AutoFocusNode::GetEnabledInputs() {
  const AutoFocusInputSpec& spec = input_spec_;
  return EnabledInputs({
      {&request_},
      {&throttle_control_},
      {&actuator_statistics_},
      {&crop_roi_},
      {&sensor_properties_},
      {&shutter_notification_},
      {&cdaf_roi_stats_set_, spec.enable_cdaf},
      {&cdaf_window_stats_set_, spec.enable_cdaf},
      {&hw_pdaf_stats_, spec.enable_hw_pdaf},
      {&sw_pdaf_stats_, spec.enable_sw_pdaf},
      {&sparse_pdaf_stats_, spec.enable_sparse_pdaf},
      {&exposure_stats_set_, spec.enable_exposure_inputs},
      {&motion_stats_, spec.enable_exposure_inputs},
      {&ae_frame_data_, spec.enable_exposure_inputs},
      {&ae_exposure_config_, spec.enable_exposure_inputs},
      {&moon_detection_result_, spec.enable_exposure_inputs},
      {&awb_telemetry_, spec.enable_awb_telemetry},
      {&saliency_data_, spec.enable_saliency},
      {&swfv_data_, spec.enable_swfv},
      {&af_roi_tracking_data_, spec.enable_af_roi_tracking},
      {&zir_roi_tracking_data_, spec.enable_zir_roi_tracking},
      {&aligned_input_, spec.enable_aligned_detection_and_segmentation},
      {&exchange_.input_from_follower_to_lead, spec.multicam_enabled},
      {&exchange_.input_from_lead_to_follower, spec.multicam_enabled},
      {&exchange_.input_from_lead_to_lead, spec.multicam_enabled},
  });
}

std::vector<OutputPort*> AutoFocusNode::GetEnabledOutputs() {
  const AutoFocusInputSpec& spec = input_spec_;
  return EnabledOutputs({
      {&lens_position_},
      {&lens_bracket_position_},
      {&cdaf_settings_},
      {&hw_pdaf_settings_},
      {&hw_pdaf_settings_always_valid_},
      {&sparse_pdaf_settings_},
      {&zavav_pdaf_exposure_select_},
      {&af_data_},
      {&focus_type_},
      {&target_position_},
      {&elp_summary_},
      {&saliency_config_},
      {&roi_tracking_config_},
      {&swfv_config_},
      {&aux_camera_signal_},
      {&af_shared_info_},
      {&debug_metadata_},
      {&bayer_wdma_crop_rect_, spec.crop_raw_enabled},
      {&sw_pdaf_settings_, spec.enable_sw_pdaf},
      {&dodud_pdaf_select_, spec.dodud_pdaf_select_enabled},
      {&vavuzad_pdaf_select_, spec.vavuzad_pdaf_select_enabled},
      {&final_metadata_, spec.enable_final_metadata},
      {&aligned_output_, spec.enable_aligned_detection_and_segmentation && spec.enable_sw_pdaf},
      {&telemetry_, spec.telemetry_enabled},
      {&exchange_.output_from_follower_to_lead, spec.multicam_enabled},
      {&exchange_.output_from_lead_to_follower, spec.multicam_enabled},
      {&exchange_.output_from_lead_to_lead, spec.multicam_enabled},
  });
}

Status AutoFocusNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  RETURN_IF_ERROR(ConfigureController());
  force_default_pdaf_config_ = kForceDefaultPdafConfig.Get();
  latest_hw_pdaf_settings_ = controllers_.focus->GetDefaultPdafConfig(sensor_mode_.Get().output.image.size);
  gyro_window_.Reset();
  AcquireSideInputs();
  return OkStatus();
}

Status AutoFocusNode::ConfigureController() {
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics,
                   GetCharacteristicsWithLens(*controllers_.model_specific_data, camera_id_, *this));
  const CalibrationDataController& calibration = *controllers_.calibration_data;
  ASSIGN_OR_RETURN(multicam_calibration_, calibration.GetAecSyncCalibration(),
                   *this << " failed to get multicam calibration data.");
  ASSIGN_OR_RETURN(const auto pdaf, calibration.GetPdafCalibration(), *this << " failed to get pdaf calibration data.");
  ASSIGN_OR_RETURN(const auto focus, calibration.GetAutoFocusCalibration(),
                   *this << ": failed to get calibration data");
  const AfConfigData config = {.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                               .pipeline_delay = static_cast<uint32_t>(input_spec_.sensor_pipeline_delay),
                               .batch_size = static_cast<uint32_t>(input_spec_.batch_size),
                               .enable_cdaf = input_spec_.enable_cdaf,
                               .enable_sw_pdaf = input_spec_.enable_sw_pdaf,
                               .camera_characteristics = camera_characteristics,
                               .sensor_mode = &sensor_mode_.Get(),
                               .multicam_calibration = &multicam_calibration_,
                               .dcc = SelectDcc(GetInstanceName(), pdaf, sensor_mode_.Get(), camera_id_),
                               .isp_input_raw_image_size = input_spec_.isp_input_raw_image_size,
                               .telemetry_enabled = input_spec_.telemetry_enabled,
                               .calibration = focus,
                               .options = input_spec_.options};
  LOG(INFO) << *this << " The isp_input_raw_image_size = " << config.isp_input_raw_image_size
            << "; camera_id = " << config.camera_id
            << "; camera_app_1p_enabled = " << int{input_spec_.camera_app_1p_enabled};
  performance_key_.emplace(lens_position_.GetTimeDomain()->GetId(), GetInstanceName(), std::string(kAlgorithmGroup));
  const ControllerRequirements requirements = {camera_id_, GetInstanceName(),
                                               NodePerformanceAnalyzer(performance_analyzer(), *performance_key_)};
  MutexLock lock(mutex_);
  af_context_.reset();  // the algorithm serves one session of a camera
  ASSIGN_OR_RETURN(af_context_, controllers_.focus->ConfigureForSession(requirements, config));
  return OkStatus();
}

// Focus works without any of them.
void AutoFocusNode::AcquireSideInputs() {
  const auto or_null = [&](auto context, std::string_view failure) {
    if (!context.ok()) LOG(ERROR) << GetInstanceName() << failure << context.status();
    return std::move(context).value_or(nullptr);
  };
  if (auto eco = controllers_.eco->CreateContext({camera_id_, input_spec_.eco_input_size, /*cached_only=*/true});
      eco.ok()) {
    eco_context_ = *std::move(eco);
  } else {
    LOG(INFO) << GetInstanceName() << " failed to acquire eco context: " << eco.status();
  }
  if (controllers_.tof != nullptr) {
    tof_context_ =
        or_null(controllers_.tof->AcquireContext({.third_party_app_usage = !input_spec_.camera_app_1p_enabled}),
                ": Failed to get tof context: ");
  }
  gyro_context_ = or_null(controllers_.motion_sensor->GetGyroContext(), ": Failed to get gyro context: ");
  gravity_context_ = or_null(controllers_.motion_sensor->GetGravityContext(), ": Failed to get gravity context: ");
}

Status AutoFocusNode::StopImpl() {
  gravity_context_.reset();
  gyro_context_.reset();
  tof_context_.reset();
  eco_context_.reset();
  MutexLock lock(mutex_);
  af_context_.reset();
  return OkStatus();
}

void AutoFocusNode::Flush(const FlushMarks&) {
  MutexLock lock(mutex_);
  if (af_context_ != nullptr) af_context_->Flush().IgnoreError();
  LOG(INFO) << GetInstanceName() << ": af context is flushed successfully";
}

Status AutoFocusNode::ProcessInput(const InputFrameMap& inputs) {
  const PerfTrace trace(5, "AutoFocusNode::ProcessInput");
  if (inputs.input_group_name == kAlgorithmGroup) {
    NodeRun run(*this, inputs, request_);
    return run.Finish(ProcessAlgorithmGroup(run));
  }
  NodeRun run(*this, inputs, request_for_mode_updating_);
  const AfRequest* const request = run.Get(request_for_mode_updating_);
  return run.Finish(request != nullptr ? Annotate(ThrottleRanging(*request), "Ldaf power throttle failed")
                                       : OkStatus());
}

Status AutoFocusNode::ThrottleRanging(const AfRequest& request) {
  TofController* const tof = controllers_.tof.get();
  if (request.power_mode == PowerMode::kUndefined || tof_context_ == nullptr || !tof->IsPowerThrottleApplicable()) {
    return OkStatus();
  }
  const ThrottleDecision decision = controllers_.power_throttle->GetThrottleDecision(
      {camera_id_, ThrottleFeature::kLdaf, request.power_mode, request.frame_number});
  if (decision.IsBypass()) return tof->SetRangingMode(TofRangingMode::kPaused);
  const std::optional<float> limit = decision.frame_rate_limit();
  if (!limit && decision != ThrottleDecision::NoThrottle()) return OkStatus();
  RETURN_IF_ERROR(tof->SetRangingMode(TofRangingMode::kRunning));
  return tof->SetRangingRateLimit(limit ? std::optional(SaturatingCast<int32_t>(*limit)) : std::nullopt);
}

Status AutoFocusNode::ProcessAlgorithmGroup(NodeRun& run) {
  exchange_.DropForOtherRoles(run);
  const AfRequest* const request = run.Get(request_);
  if (request == nullptr || request->power_mode == PowerMode::kStandby) {
    RepeatPdafSettings(run);
    if (request != nullptr) StandBy(run, *request);
    return OkStatus();
  }
  if (input_spec_.enable_gyro_sample_recording) {
    if (const Status status = RecordGyroSamples(run); !status.ok()) {
      LOG_EVERY_N_SEC(INFO, 1) << GetInstanceName() << " record gyro samples fail for : " << status;
    }
  }

  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  AfInput input = GetControllerInputs(run, *request, performance);
  const BatchMetadata metadata(run.batch_size(), kExpectedResultEntries);
  const auto process = [&] {
    const auto timer = performance.StartScopedTimer("controller_processing");
    return RunController(input, metadata.pointers());
  };
  ASSIGN_OR_RETURN(const std::vector<AutoFocusResult> results, process());
  for (const AutoFocusResult& result : results) {
    if (result.hw_pdaf_settings != nullptr && !force_default_pdaf_config_)
      latest_hw_pdaf_settings_ = result.hw_pdaf_settings;
  }

  // In the order of their urgency.
  const int32_t frames = run.batch_size();
  performance.InjectEvent("produce_lens_outputs");
  ProduceLensOutputs(run, ResultOfFrame(results, 0, frames));
  performance.InjectEvent("produce_isp_sensor_outputs");
  for (int32_t i = 0; i < frames; ++i) {
    ProduceIspSensorOutputs(run, i, ResultOfFrame(results, i, frames),
                            input.throttled_features & kPhaseDetectionThrottled);
  }
  performance.InjectEvent("produce_remaining_outputs");
  for (int32_t i = 0; i < frames; ++i) ProduceRemainingOutputs(run, i, ResultOfFrame(results, i, frames), metadata[i]);
  exchange_.SendTokens(run);
  performance.InjectEvent("produce_debug_metadata_output");
  ProduceDebugMetadataOutput(run);
  if (tof_context_ == nullptr || results[0].tof_config == nullptr) return OkStatus();
  return Annotate(tof_context_->SetTofConfig(*results[0].tof_config), "SetTofConfig fail.");
}

void AutoFocusNode::RepeatPdafSettings(NodeRun& run) {
  run.SendToBatch(hw_pdaf_settings_always_valid_, latest_hw_pdaf_settings_);
}

void AutoFocusNode::StandBy(NodeRun& run, const AfRequest& request) {
  FlushInputGroupForStandby(kAlgorithmGroup);
  gyro_window_.Reset();
  AfInput input = BeginInput(run, request);
  input.processing_mode = AfProcessingMode::kStandby;
  MutexLock lock(mutex_);
  af_context_->Process(input, {}, nullptr, nullptr).IgnoreError();
}

Status AutoFocusNode::RecordGyroSamples(const NodeRun& run) {
  const ShutterNotification* const shutter = run.Get(shutter_notification_);
  const SensorProperties* const sensor = run.Get(sensor_properties_);
  if (gyro_context_ == nullptr) return AbortedError("invalid gyro context");
  if (shutter == nullptr) return InternalError("shutter notification frame is dropped");
  if (sensor == nullptr) return InternalError("sensor properties frame is dropped");
  ASSIGN_OR_RETURN(const int64_t start, shutter->GetStartOfExposureTimestamp());
  const int64_t length = ToInt64Nanoseconds(sensor_mode_.Get().rolling_shutter_skew + sensor->exposure_time);
  ASSIGN_OR_RETURN(const SamplingInterval interval, gyro_window_.Advance(start, start + length));
  if (const auto packet = gyro_context_->GetSamplePacket(interval.from, interval.to); packet && !packet->empty()) {
    performance_analyzer().RecordAutoFocusData(camera_id_.GetVorivuCameraHalIdDeprecated(),
                                               run.GetFrame(shutter_notification_)->GetAbsoluteFrameNumber(),
                                               packet->samples());
  }
  return OkStatus();
}

AfInput AutoFocusNode::BeginInput(const NodeRun& run, const AfRequest& request) const {
  AfInput input;
  static_cast<ThreeAInputHead&>(input) =
      request.ToInputHead(camera_id_.GetVorivuCameraHalIdDeprecated(), run.Get(throttle_control_));
  input.regions_view = &request.regions;
  input.power_mode = static_cast<int32_t>(request.power_mode);
  input.power_mode_changed = request.power_mode_changed;
  return input;
}

AfInput AutoFocusNode::GetControllerInputs(const NodeRun& run, const AfRequest& request,
                                           const NodePerformanceAnalyzer& performance) {
  const auto timer = performance.StartScopedTimer("get_controller_inputs");
  AfInput input = BeginInput(run, request);
  input.synchronized_input = GetSynchronizedInputs(run);
  input.awb_telemetry = run.GetShared(awb_telemetry_);
  input.aligned_detection_and_segmentation = run.GetShared(aligned_input_);
  if (const ActuatorStatistics* const lens = run.Get(actuator_statistics_)) input.lens_position = lens->target_position;
  input.throttled_features = GetThrottledFeatures(request);
  input.stats_sources = GetStatsSources(input_spec_);
  if (eco_context_ != nullptr)
    input.eco_status = eco_context_->Process(camera_id_).value_or(EcoSessionData()).eco_active;
  if (tof_context_ != nullptr) {
    const auto ranging_timer = performance.StartScopedTimer("get_ranging_results");
    input.ldaf_data = tof_context_->GetRangingResults();
    if (enable_af_timing_debug_logs_) LOG(INFO) << "Receive ldaf_data " << (input.ldaf_data ? "valid" : "nullptr");
  }
  return input;
}

uint32_t AutoFocusNode::GetThrottledFeatures(const AfRequest& request) const {
  uint32_t mask = 0;
  for (const auto& [feature, bit] : kThrottleBits) {
    const ThrottleQuery query = {camera_id_, feature, request.power_mode, request.frame_number, request.settings.get()};
    if (controllers_.power_throttle->GetThrottleDecision(query).IsBypass()) mask |= bit;
  }
  return mask;
}

std::vector<AfSynchronizedFrame> AutoFocusNode::GetSynchronizedInputs(const NodeRun& run) const {
  const InputPort* reference = &sparse_pdaf_stats_;
  if (input_spec_.enable_cdaf) reference = &cdaf_roi_stats_set_;
  // clang-format off
  return GatherWindow<Record>(
      run, *reference,
      From(cdaf_roi_stats_set_, AddContrast),
      From(cdaf_window_stats_set_, &Record::cdaf_window_stats),
      From(hw_pdaf_stats_, &Record::hw_pdaf_stats),
      From(sw_pdaf_stats_, &Record::sw_pdaf_stats),
      From(sparse_pdaf_stats_, &Record::sparse_pdaf_stats),
      From(exposure_stats_set_, AddBrightness),
      From(motion_stats_, &Record::motion_stats),
      From(ae_frame_data_, AddExposureData),
      From(ae_exposure_config_, &Record::ae_exposure_config),
      From(moon_detection_result_, AddMoon),
      From(sensor_properties_, &Record::sensor_properties),
      From(shutter_notification_, AddShutter),
      From(crop_roi_, AddCrop),
      From(saliency_data_, &Record::saliency_data),
      From(saliency_data_, AddSaliencyNumber),
      From(swfv_data_, &Record::swfv_data),
      From(zir_roi_tracking_data_, &Record::roi_tracking_data),
      From(af_roi_tracking_data_, &Record::roi_tracking_data)).frames;
  // clang-format on
}

StatusOr<std::vector<AutoFocusResult>> AutoFocusNode::RunController(AfInput& input,
                                                                    std::span<CameraMetadata* const> metadata) {
  MutexLock lock(mutex_);
  return af_context_->Process(input, metadata, gyro_context_.get(), gravity_context_.get());
}

// Here and below, what a result lacks becomes a drop.
void AutoFocusNode::ProduceLensOutputs(NodeRun& run, const AutoFocusResult& result) {
  for (int32_t i = 0; i < run.batch_size(); ++i) {
    if (result.lens_position) run.Send(lens_position_, ActuatorPosition(*result.lens_position), i);
    run.Send(lens_bracket_position_, LensBracketPositions{result.lens_bracket_positions}, i);
  }
}

void AutoFocusNode::ProduceIspSensorOutputs(NodeRun& run, int32_t index, const AutoFocusResult& result,
                                            bool pdaf_throttled) {
  if (result.bayer_wdma_crop_rect) run.Send(bayer_wdma_crop_rect_, *result.bayer_wdma_crop_rect, index);
  run.Send(cdaf_settings_, result.cdaf_settings, index);
  if (force_default_pdaf_config_ || !pdaf_throttled) {
    run.Send(hw_pdaf_settings_, force_default_pdaf_config_ ? latest_hw_pdaf_settings_ : result.hw_pdaf_settings, index);
    run.Send(hw_pdaf_settings_always_valid_, latest_hw_pdaf_settings_, index);
  }
  if (!pdaf_throttled) run.Send(sw_pdaf_settings_, result.sw_pdaf_settings, index);
  run.Send(sparse_pdaf_settings_, result.sparse_pdaf_settings, index);
  run.Send(zavav_pdaf_exposure_select_, result.zavav_pdaf_exposure_select, index);
  run.Send(dodud_pdaf_select_, DodudPdafSelect{result.dodud_pdaf_select}, index);
  run.Send(vavuzad_pdaf_select_, VavuzadPdafSelect{result.vavuzad_pdaf_select}, index);
}

void AutoFocusNode::ProduceRemainingOutputs(NodeRun& run, int32_t index, const AutoFocusResult& result,
                                            const std::shared_ptr<CameraMetadata>& metadata) {
  if (input_spec_.enable_final_metadata) {
    auto regions = std::make_shared<CameraMetadataImplementation>();
    CopyMetadataTag(ANDROID_CONTROL_AF_REGIONS, *metadata, regions.get());
    run.Send(final_metadata_, AfFrameData(std::move(regions)), index);
  }
  AfFrameData data(metadata);
  data.optional_value_1 = result.optional_value_1;
  data.optional_value_2 = result.optional_value_2;
  data.face_deblur = result.face_deblur;
  data.metering_rois = result.metering_rois;
  data.state_flag = result.state_flag != 0;
  run.Send(af_data_, std::move(data), index);

  run.Send(focus_type_, FocusType{result.focus_type}, index);
  if (result.target_position) run.Send(target_position_, TargetPosition{*result.target_position}, index);
  if (result.saliency_config) run.Send(saliency_config_, *result.saliency_config, index);
  if (result.aux_camera_signal) run.Send(aux_camera_signal_, AuxCameraSignal{*result.aux_camera_signal}, index);
  run.Send(elp_summary_, result.elp_summary, index);
  run.Send(roi_tracking_config_, result.roi_tracking_config, index);
  run.Send(swfv_config_, result.swfv_config, index);
  run.Send(telemetry_, result.telemetry, index);
  run.Send(af_shared_info_, result.af_shared_info, index);
  run.Send(aligned_output_, run.GetShared(aligned_input_, std::min(index, aligned_input_.window_params().size - 1)),
           index);
}

void AutoFocusNode::ProduceDebugMetadataOutput(NodeRun& run) {
  const BatchMetadata metadata(run.batch_size(), /*expected_entries=*/0);
  {
    MutexLock lock(mutex_);
    af_context_->CollectInstanceOutputs(metadata.pointers());
  }
  for (int32_t i = 0; i < run.batch_size(); ++i) run.Send(debug_metadata_, AfDebugMetadata{metadata[i]}, i);
}

}  // namespace rezaz
