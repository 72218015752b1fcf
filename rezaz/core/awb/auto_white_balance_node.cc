#include "rezaz/core/awb/auto_white_balance_node.h"

#include <utility>

#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/awb/awb_result_copies.h"
#include "rezaz/core/node_utils/batch_results.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/lens_characteristics.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/core/node_utils/side_sensors.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

namespace rezaz {
namespace {

using Record = AwbSynchronizedInput;

constexpr Property<bool> kParseOutputArguments{"vendor.camera.debug.project_skerl_parse_awb_output_arguments", false,
                                               "hands the white-balance results back to their controller"};

constexpr uint8_t kWhiteBalanceMetric = 2;
constexpr size_t kExpectedResultEntries = 25;

bool IsOrdered(const rezaz_api::Range<WhiteBalanceConfig>& gains) {
  const auto& [min, max] = gains;
  return min.r <= max.r && min.g_even <= max.g_even && min.g_odd <= max.g_odd && min.b <= max.b;
}

// The newest results of before this batch, which may be two batches older still.
WindowParams MakeSceneWindow(const ThreeAInputWindowConfig& config) {
  return {.size = config.sliding ? config.stats_window_size : 1,
          .skip = config.period,
          .offset = config.sliding ? -config.stats_window_size : -config.period,
          .acceptable_slack = 2 * config.period};
}

WindowParams MakeDehazeWindow(const ThreeAInputWindowConfig& config) {
  WindowParams window = MakeDelayedWindowParams(config);
  window.acceptable_slack = config.period;
  return window;
}

void AddExposureData(Record& record, const AeFrameData& data) {
  record.led = data.led;
  record.algo_result = data.algo_result;
  record.brightness = data.brightness;
  record.tone_mapping = data.tone_mapping;
  record.flash_result = data.flash_result;
  record.shots = data.shots;
}

void AddLens(Record& record, const ActuatorStatistics& lens) { record.actuator_value = lens.target_position; }
void AddCrop(Record& record, const CropRoi& crop) { record.crop_roi = crop.rect; }
void AddDehaze(Record& record, const SlsDehazeCoefficients& dehaze) { record.sls_dehaze_coefs = dehaze.values; }

}  // namespace

StatusOr<std::shared_ptr<AutoWhiteBalanceNode>> AutoWhiteBalanceNode::Make(std::string_view name,
                                                                           const DeviceContext& device_context,
                                                                           const InputSpec& input_spec,
                                                                           const CameraId& camera_id) {
  const PerfTrace trace(0, "AutoWhiteBalanceNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.white_balance, device_context.GetController<AutoWhiteBalanceController>(),
                   name << " failed to get AutoWhiteBalanceController from device_context.");
  ASSIGN_OR_RETURN(controllers.model_specific_data, device_context.GetController<ModelSpecificDataController>(),
                   name << " failed to get ModelSpecificDataController from device_context.");
  ASSIGN_OR_RETURN(controllers.calibration_data, device_context.GetController<CalibrationDataController>(camera_id),
                   name << " failed to get CalibrationDataController from device_context.");
  SideSensors::Controllers sensors = {
      .ambient_light = device_context.GetController<AmbientLightController>().value_or(nullptr),
      .display = device_context.GetController<DisplayBrightnessController>().value_or(nullptr)};
  ASSIGN_OR_RETURN(sensors.motion, device_context.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorController from device_context.");
  if (!IsOrdered(input_spec.white_balance_gain_range)) {
    return InvalidArgumentErrorBuilder() << name << ": a minimum of white_balance_gain_range lies above its maximum";
  }

  const StatsWindowParams awb_params =
      controllers.white_balance->GetAwbParams(camera_id.GetModuleSpec().RealCounterpart(), input_spec.batch_size);
  CHECK_GT(awb_params.stats_window_size, 0);
  const ThreeAInputWindowConfig window = {input_spec.batch_size, input_spec.sensor_pipeline_delay,
                                          awb_params.window_mode, awb_params.stats_window_size};
  return std::make_shared<AutoWhiteBalanceNode>(name, std::move(controllers),
                                                std::make_unique<SideSensors>(std::string(name), std::move(sensors)),
                                                input_spec, window, camera_id);
}

AutoWhiteBalanceNode::AutoWhiteBalanceNode(std::string_view name, Controllers controllers,
                                           std::unique_ptr<SideSensors> side_sensors, const InputSpec& input_spec,
                                           const ThreeAInputWindowConfig& window, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, {.should_start_first = true}),
      input_spec_(input_spec),
      window_params_(window),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      side_sensors_(std::move(side_sensors)),
      parse_awb_output_arguments_(kParseOutputArguments.Get()),
      actuator_statistics_("actuator_statistics", MakeStridedWindowParams(window)),
      request_("request", {.skip = window.period}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = window.period}),
      throttle_control_("throttle_control", {.skip = window.period}),
      motion_stats_("motion_stats", MakeDelayedWindowParams(window)),
      sensor_properties_("sensor_properties", MakeDelayedWindowParams(window)),
      parsed_awb_("parsed_awb", MakeStridedWindowParams(window)),
      ae_data_("ae_data", MakeSlidingWindowParams(window)),
      ae_exposure_config_("ae_exposure_config", MakeSlidingWindowParams(window)),
      crop_roi_("crop_roi", MakeSlidingWindowParams(window)),
      shutter_notification_("shutter_notification", MakeDelayedWindowParams(window)),
      scene_detect_data_("scene_detect_data", MakeSceneWindow(window)),
      torch_applied_result_("torch_applied_result", MakeDelayedWindowParams(window)),
      aligned_detection_and_segmentation_("aligned_detection_and_segmentation", MakeDoubledWindowParams(window)),
      saliency_data_("saliency_data", MakeDoubledWindowParams(window)),
      sls_dehaze_coefs_("sls_dehaze_coefs", MakeDehazeWindow(window)),
      exchange_("awb", camera_id.GetVorivuCameraHalIdDeprecated(), window.period, request_),
      power_mode_(camera_id, /*throttle=*/nullptr) {
  const Priority priority = input_spec.realtime_priority ? Priority::kRealtime : Priority::kHigh;
  AddInputGroup(GetEnabledInputs(), GetEnabledOutputs(),
                {.thread_config = {priority, input_spec.cpu_affinity}, .push_mode = PushToQueueMode::kWakeThread},
                kWhiteBalanceMetric);
}

AutoWhiteBalanceNode::~AutoWhiteBalanceNode() = default;

std::vector<InputPort*> AutoWhiteBalanceNode::GetEnabledInputs() {
  const InputSpec& spec = input_spec_;
  return EnabledInputs({
      {&request_},
      {&throttle_control_},
      {&crop_roi_},
      {&sensor_properties_},
      {&parsed_awb_},
      {&actuator_statistics_, spec.enable_actuator_statistics},
      {&dpm_mode_, spec.enable_dpm_mode},
      {&motion_stats_, spec.enable_motion_stats},
      {&ae_data_, spec.enable_ae_data},
      {&ae_exposure_config_, spec.enable_ae_exposure_config},
      {&shutter_notification_, spec.enable_shutter_notification},
      {&scene_detect_data_, spec.enable_scene_detect_data},
      {&torch_applied_result_, spec.enable_torch_applied_result},
      {&aligned_detection_and_segmentation_, spec.enable_aligned_detection_and_segmentation},
      {&saliency_data_, spec.enable_saliency_data},
      {&sls_dehaze_coefs_, spec.enable_sls_dehaze_coefs},
      {&exchange_.input_from_follower_to_lead, spec.enable_lead_follower_ports},
      {&exchange_.input_from_lead_to_follower, spec.enable_lead_follower_ports},
      {&exchange_.input_from_lead_to_lead, spec.enable_lead_follower_ports},
  });
}

std::vector<OutputPort*> AutoWhiteBalanceNode::GetEnabledOutputs() {
  const InputSpec& spec = input_spec_;
  return EnabledOutputs({
      {&white_balance_config_},
      {&stats_config_},
      {&awb_data_},
      {&awb_parsing_params_},
      {&response_},
      {&awb_telemetry_},
      {&awb_bgstats_pack_},
      {&awb_shared_info_},
      {&dump_data_, spec.enable_dump_data},
      {&remosaic_config_, spec.enable_white_balance_config_for_sensor_remosaic},
      {&final_metadata_, spec.enable_final_metadata},
      {&exchange_.output_from_follower_to_lead, spec.enable_lead_follower_ports},
      {&exchange_.output_from_lead_to_follower, spec.enable_lead_follower_ports},
      {&exchange_.output_from_lead_to_lead, spec.enable_lead_follower_ports},
  });
}

Status AutoWhiteBalanceNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode";
  RETURN_IF_ERROR(ConfigureController());
  total_frame_count_ = 0;
  late_scene_detection_input_count_ = 0;
  return side_sensors_->Acquire();
}

Status AutoWhiteBalanceNode::ConfigureController() {
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics,
                   GetCharacteristicsWithLens(*controllers_.model_specific_data, camera_id_, *this));
  ASSIGN_OR_RETURN(const auto calibration, controllers_.calibration_data->GetWhiteBalanceCalibration(),
                   "failed to get white balance data from calibration controller.");
  const LedFlashWbCalibration& flash_calibration = controllers_.white_balance->GetFlashCalibration();
  if (flash_calibration.empty()) LOG(INFO) << GetInstanceName() << " Flash calibration map is empty.";

  const PerfTrace trace(0, "awb controller acquire context");
  const AwbRequirements requirements = {
      .camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
      .sensor_pipeline_delay = input_spec_.sensor_pipeline_delay,
      .batch_size = input_spec_.batch_size,
      .camera_characteristics = camera_characteristics,
      .sensor_mode = &sensor_mode_.Get(),
      .max_gains = &input_spec_.white_balance_gain_range.max,
      .min_gains = &input_spec_.white_balance_gain_range.min,
      .white_balance_calibration = &calibration,
      .flash_calibration = &flash_calibration,
      .region_size = input_spec_.awb_region_size,
      .region = {MakeStatsGridRoi(input_spec_.awb_region_size).rect},
      .enable_sensor_remosaic = input_spec_.enable_white_balance_config_for_sensor_remosaic,
      .options = input_spec_.options};
  MutexLock lock(mutex_);
  awb_context_.reset();  // the algorithm serves one session of a camera
  ASSIGN_OR_RETURN(awb_context_,
                   controllers_.white_balance->ConfigureForSession({camera_id_, GetInstanceName()}, requirements),
                   " failed to get context from AWB controller [" << GetInstanceName() << "]");
  return OkStatus();
}

Status AutoWhiteBalanceNode::StopImpl() {
  side_sensors_->Release();
  power_mode_.Reset();
  if (late_scene_detection_input_count_ != 0) {
    LOG(INFO) << GetInstanceName() << ": Number of total frames: " << total_frame_count_
              << ", Number of late scene detection inputs: " << late_scene_detection_input_count_;
  }
  MutexLock lock(mutex_);
  awb_context_.reset();
  return OkStatus();
}

void AutoWhiteBalanceNode::Flush(const FlushMarks&) {
  MutexLock lock(mutex_);
  if (awb_context_ != nullptr) awb_context_->Flush().IgnoreError();
}

Status AutoWhiteBalanceNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(ProcessRequest(run));
}

Status AutoWhiteBalanceNode::ProcessRequest(NodeRun& run) {
  ++total_frame_count_;
  if (const Frame* const dpm_frame = run.GetFrame(dpm_mode_)) power_mode_.Update(*dpm_frame);
  exchange_.DropForOtherRoles(run);
  const AwbRequest* const request = run.Get(request_);
  if (request == nullptr || power_mode_.IsStandby()) return OkStatus();

  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  const AwbControllerInput input = AssembleInput(run, *request);
  const BatchMetadata metadata(run.batch_size(), kExpectedResultEntries);
  ASSIGN_OR_RETURN(const auto results, RunController(input, metadata.pointers(), performance));

  for (int32_t index = 0; index < run.batch_size(); ++index) {
    Publish(run, index, ResultOfFrame(results, index, run.batch_size()), metadata[index], input.throttle_control);
  }
  exchange_.SendTokens(run);
  return OkStatus();
}

AwbControllerInput AutoWhiteBalanceNode::AssembleInput(const NodeRun& run, const AwbRequest& request) {
  AwbControllerInput input = {
      request.ToInputHead(camera_id_.GetVorivuCameraHalIdDeprecated(), run.Get(throttle_control_)),
      request.reference_data_space};
  for (int32_t i = 0; i < window_params_.stats_window_size; ++i) {
    input.parsed_stats.push_back(run.GetShared(parsed_awb_, i * window_params_.period));
  }

  GatheredWindow<Record> window = GatherInputs(run);
  SideSensors& sensors = *side_sensors_;
  input.gravity_samples = sensors.gravity().QueryMotionSamples(window, sensor_mode_.Get());
  input.gyro_samples = sensors.gyro().QueryMotionSamples(window, sensor_mode_.Get());
  input.synchronized_input = std::move(window.frames);

  input.device_orientation = sensors.GetDeviceOrientation();
  input.ambient_light = sensors.GetAmbientLight();
  input.display_data = sensors.GetDisplayData(run.frame_number());
  return input;
}

GatheredWindow<Record> AutoWhiteBalanceNode::GatherInputs(const NodeRun& run) {
  const auto add_scene = [&](Record& record, const FencedPayload<SceneDetectData>& scene, const Frame& frame) {
    record.scene_detect_data = scene.payload;
    record.scene_detect_frame_number = frame.GetAbsoluteFrameNumber();
    late_scene_detection_input_count_ +=
        record.scene_detect_frame_number < run.frame_number() + scene_detect_data_.window_params().offset.GetValue();
  };
  // clang-format off
  return GatherWindow<Record>(
      run, sensor_properties_,
      From(sensor_properties_, &Record::sensor_properties),
      From(shutter_notification_, AddShutterTimes()),
      From(motion_stats_, &Record::motion_stats),
      From(ae_data_, AddExposureData),
      From(ae_exposure_config_, &Record::exposure_config),
      From(crop_roi_, AddCrop),
      From(scene_detect_data_, add_scene),
      From(torch_applied_result_, &Record::torch_applied_result),
      From(saliency_data_, &Record::saliency_data),
      From(aligned_detection_and_segmentation_, &Record::aligned_detection_and_segmentation),
      From(sls_dehaze_coefs_, AddDehaze),
      From(actuator_statistics_, AddLens));
  // clang-format on
}

StatusOr<std::vector<AwbControllerResult>> AutoWhiteBalanceNode::RunController(
    const AwbControllerInput& input, std::span<CameraMetadata* const> metadata,
    const NodePerformanceAnalyzer& performance) {
  MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(std::vector<AwbControllerResult> results, awb_context_->Process(input, metadata, performance));
  if (parse_awb_output_arguments_) RETURN_IF_ERROR(awb_context_->ParseInputs(results));
  return results;
}

// What a result lacks becomes a drop, but for the statistics, which are then switched off.
void AutoWhiteBalanceNode::Publish(NodeRun& run, int32_t index, const AwbControllerResult& result,
                                   const std::shared_ptr<CameraMetadata>& metadata, const ThrottleControl& throttle) {
  run.Send(white_balance_config_, result.white_balance_config, index);
  run.Send(remosaic_config_, result.white_balance_config_for_sensor_remosaic, index);
  if (result.stats_config == nullptr || throttle.ae_awb_stats_throttled || throttle.awb_stats_throttled) {
    LOG(VERBOSE) << GetInstanceName() << " produces empty stats configurations for frame " << run.frame_number(index);
    run.Send(stats_config_, std::make_shared<AwbStatsConfig>(), index);
  } else {
    run.Send(stats_config_, result.stats_config, index);
  }
  run.Send(awb_data_, result.frame_data, index);
  run.Send(awb_parsing_params_, result.parsing_params, index);
  run.Send(awb_telemetry_, result.telemetry, index);
  run.Send(awb_shared_info_, result.awb_shared_info, index);

  if (input_spec_.enable_final_metadata) {
    auto regions = std::make_shared<CameraMetadataImplementation>();
    CopyMetadataTag(ANDROID_CONTROL_AWB_REGIONS, *metadata, regions.get());
    run.Send(final_metadata_, SharedMetadataSource(camera_id_, std::move(regions)), index);
  }
  run.Send(response_, SharedMetadataSource(camera_id_, metadata), index);
  if (input_spec_.enable_dump_data) run.Send(dump_data_, MakeAwbDump(result), index);
  run.Send(awb_bgstats_pack_, MakeAwbBgStatsPack(result), index);
}

}  // namespace rezaz
