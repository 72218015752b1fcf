#include "rezaz/core/backend_ae/backend_auto_exposure_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/z3a_parser/z3a_parser_controller.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/lens_characteristics.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/core/node_utils/three_a_inputs.h"
#include "rezaz/utils/node_bypass_settings.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr std::string_view kToneGroup = "tone_adjustment";
constexpr std::string_view kMlGroup = "ml_ae_input";

MetadataAccessList ToneTags() {
  return MetadataAccessList({ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_AF_MODE, tags::kNibbeType,
                             tags::kNibbeAura, ANDROID_CONTROL_ZOOM_RATIO, tags::kAdaptiveStreamRequest,
                             tags::kToggleZoomRequest, tags::kMulticamState});
}

WindowParams WholeBatch(int32_t size) { return {.size = size, .skip = size}; }

WindowParams WithSlack(WindowParams window, int32_t frames) {
  window.acceptable_slack = std::max(frames, 0);
  return window;
}

// As many frames as exposure wants, before this batch.
WindowParams LastFrames(const ThreeAInputWindowConfig& window) {
  const int32_t size = window.sliding ? window.stats_window_size : 1;
  return {.size = size, .skip = window.period, .offset = window.sliding ? -size : -window.period};
}

FrameTypePattern PowerModePattern() { return FrameTypePattern::ForControlType(DpmFrame::control_type_id()); }

std::optional<std::array<float, 3>> ReadToneFloats(const CameraMetadata& settings) {
  const auto values = settings.GetEntryData<float>(tags::kNibbeAura);
  if (values.empty()) return std::nullopt;
  std::array<float, 3> floats{};
  std::copy_n(values.begin(), std::min<size_t>(values.size(), floats.size()), floats.begin());
  return floats;
}

}  // namespace

StatusOr<std::shared_ptr<BackendAutoExposureNode>> BackendAutoExposureNode::Make(
    std::string_view name, const DeviceContext& device_context, std::shared_ptr<Allocator> allocator,
    const CameraId& camera_id, const GraphConfiguration& graph_configuration,
    const BackendAutoExposureNodeOptions& options) {
  const PerfTrace trace(0, "BackendAutoExposureNode::Make");
  const bool adjusts_tone = options.tone_adjustment_mode != ToneAdjustmentMode::kOff;
  const bool at_least_one_feature_enabled = adjusts_tone || options.enable_tone_adjustment_dump || options.enable_ml_ae;
  CHECK(at_least_one_feature_enabled) << "BackendAutoExposureNode doesn't enable any feature!";

  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.parser, device_context.GetController<Z3aParserController>(),
                   "Failed to get Z3aParserController from device_context.");
  if (adjusts_tone) {
    ASSIGN_OR_RETURN(controllers.tone_adjustment, device_context.GetController<ToneAdjustmentController>(),
                     "Failed to get ToneAdjustmentController from device_context.");
    ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                     name << " failed to get PowerThrottleController");
  }
  ThreeAInputWindowConfig window = {.period = options.decimation, .delay = options.stats_delay};
  if (options.enable_ml_ae) {
    ASSIGN_OR_RETURN(controllers.exposure, device_context.GetController<AutoExposureController>(),
                     name << " failed to get AutoExposureController from device_context.");
    ASSIGN_OR_RETURN(controllers.model_specific_data, device_context.GetController<ModelSpecificDataController>(),
                     name << " failed to get ModelSpecificDataController from device_context.");
    ASSIGN_OR_RETURN(controllers.calibration_data, device_context.GetController<CalibrationDataController>(camera_id),
                     name << " failed to get CalibrationDataController for camera_id(" << CameraIdToString(camera_id)
                          << ") from device_context.");
    window = MakeAeWindowConfig(*controllers.exposure, camera_id, options.decimation, options.stats_delay);
  }
  return std::make_shared<BackendAutoExposureNode>(name, std::move(controllers), std::move(allocator), camera_id,
                                                   graph_configuration, options, window);
}

BackendAutoExposureNode::BackendAutoExposureNode(std::string_view name, Controllers controllers,
                                                 std::shared_ptr<Allocator> allocator, const CameraId& camera_id,
                                                 const GraphConfiguration& graph_configuration,
                                                 const BackendAutoExposureNodeOptions& options,
                                                 const ThreeAInputWindowConfig& window)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator), {.async_start = true}),
      options_(options),
      camera_id_(camera_id),
      graph_configuration_(graph_configuration),
      controllers_(std::move(controllers)),
      request_("request", ToneTags(), {.skip = window.period}),
      exposure_stats_("exposure_stats", WholeBatch(window.period)),
      ltm_data_input_("ltm_data_input", WholeBatch(window.period)),
      ae_data_input_("ae_data_input", WholeBatch(window.period)),
      dpm_mode_("dpm_mode", PowerModePattern(), {.skip = window.period}),
      tuning_point_set_("tuning_point_set", {.skip = window.period}),
      ml_request_("ml_request", {.skip = window.period}),
      ml_dpm_mode_("ml_dpm_mode", PowerModePattern(), {.skip = window.period}),
      ml_parsed_ae_("ml_parsed_ae", MakeSlidingWindowParams(window)),
      ml_sensor_properties_("ml_sensor_properties", MakeDelayedWindowParams(window)),
      ml_shutter_notification_("ml_shutter_notification", MakeDelayedWindowParams(window)),
      ml_detection_(
          "ml_aligned_detection_and_segmentation",
          WithSlack(MakeDelayedWindowParams(window), window.period * options.aligned_detection_and_segmentation_slack)),
      awb_data_("awb_data_for_last_frame", LastFrames(window)),
      white_balance_config_("white_balance_config_for_last_frame", LastFrames(window)),
      didoroviz_result_("didoroviz_result", WithSlack(LastFrames(window), WindowParams::kAlwaysReady)),
      tone_power_mode_(camera_id, controllers_.power_throttle),
      ml_power_mode_(camera_id, nullptr) {
  AddInputGroups();
}

BackendAutoExposureNode::~BackendAutoExposureNode() = default;

void BackendAutoExposureNode::AddInputGroups() {
  if (adjusts_tone() || options_.enable_tone_adjustment_dump) {
    AddNamedInputGroup(
        kToneGroup,
        EnabledInputs({{&request_},
                       {&ae_data_input_},
                       {&exposure_stats_},
                       {&ltm_data_input_},
                       {&dpm_mode_},
                       {&tuning_point_set_, options_.tone_adjustment_mode == ToneAdjustmentMode::kFromTuning}}),
        EnabledOutputs({{&ltm_data_output_}, {&dump_data_, options_.enable_tone_adjustment_dump}}));
  }
  if (!options_.enable_ml_ae) return;
  AddNamedInputGroup(kMlGroup,
                     EnabledInputs({{&ml_request_},
                                    {&ml_dpm_mode_},
                                    {&ml_parsed_ae_},
                                    {&ml_sensor_properties_},
                                    {&awb_data_},
                                    {&white_balance_config_},
                                    {&ml_shutter_notification_, options_.enable_ml_shutter_notification},
                                    {&ml_detection_, options_.enable_aligned_detection_and_segmentation},
                                    {&didoroviz_result_, options_.enable_didoroviz_result}}),
                     {&ml_ae_result_output_});
}

Status BackendAutoExposureNode::StartImpl() {
  if (adjusts_tone()) {
    ae_input_parser_ = controllers_.parser->CreateAeInputParser(/*work_record=*/nullptr);
    ASSIGN_OR_RETURN(tone_adjustment_context_,
                     controllers_.tone_adjustment->CreateContext(
                         {.dehaze = options_.tone_adjustment_mode == ToneAdjustmentMode::kDehaze,
                          .from_tuning = options_.tone_adjustment_mode == ToneAdjustmentMode::kFromTuning,
                          .allocator = GetAllocator()}));
  }
  return options_.enable_ml_ae ? ConfigureExposure() : OkStatus();
}

Status BackendAutoExposureNode::ConfigureExposure() {
  CHECK(sensor_properties_.HasValue()) << *this << " missing sensor properties.";
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics,
                   GetCharacteristicsWithLens(*controllers_.model_specific_data, camera_id_, *this));
  ASSIGN_OR_RETURN(multicam_calibration_, controllers_.calibration_data->GetAecSyncCalibration(),
                   *this << " failed to get multicam calibration data.");

  // The exposure node configures the same session of the algorithm, and may need the angle limit from it.
  const AeRequirements requirements = {.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                                       .sensor_pipeline_delay = options_.stats_delay,
                                       .batch_size = options_.decimation,
                                       .sensor_properties = &sensor_properties_.Get(),
                                       .sensor_mode = &sensor_mode_.Get(),
                                       .camera_characteristics = camera_characteristics,
                                       .multicam_calibration = &multicam_calibration_,
                                       .region_size = options_.stats_image_size,
                                       .region = {MakeStatsGridRoi(options_.stats_image_size).rect},
                                       .enable_ois_angle_limit = true,
                                       .enable_zova_ae_result = true,
                                       .options = options_.options};
  ASSIGN_OR_RETURN(ae_context_,
                   controllers_.exposure->ConfigureForSession({camera_id_, GetInstanceName()}, requirements),
                   " failed to get context from AE controller [" << GetInstanceName() << "]");
  return OkStatus();
}

Status BackendAutoExposureNode::StopImpl() {
  ae_input_parser_.reset();
  tone_adjustment_context_.reset();
  ae_context_.reset();
  tone_power_mode_.Reset();
  ml_power_mode_.Reset();
  return OkStatus();
}

Status BackendAutoExposureNode::ProcessInput(const InputFrameMap& inputs) {
  if (inputs.input_group_name == kMlGroup) {
    NodeRun run(*this, inputs, ml_request_);
    return run.Finish(ProcessSynchronizedInputs(run));
  }
  if (inputs.input_group_name == kToneGroup) {
    NodeRun run(*this, inputs, request_);
    return run.Finish(AdjustTone(run));
  }
  return InvalidArgumentErrorBuilder() << "unexpected input group name: " << inputs.input_group_name;
}

Status BackendAutoExposureNode::AdjustTone(NodeRun& run) {
  tone_power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr || run.Get(ltm_data_input_) == nullptr || tone_power_mode_.IsStandby()) return OkStatus();
  const CameraMetadata* const request_metadata = request->request_metadata().get();
  CHECK(request_metadata != nullptr) << "BackendAutoExposureNode: request metadata is a nullptr";
  // The picture needs some tone mapping also when this has no time for it.
  if (tone_power_mode_.IsBypassed(ThrottleFeature::kLocalToneMapping, run.frame_number(), request_metadata)) {
    run.SendToBatch(ltm_data_output_, run.GetShared(ltm_data_input_));
    return OkStatus();
  }

  ToneAdjustmentInput input = DescribeFrame(run, *request);
  if (options_.tone_adjustment_mode == ToneAdjustmentMode::kFromTuning && input.tuning_point == nullptr) {
    LOG_EVERY_N_SEC(INFO, 5) << "missing tuning point";
    return OkStatus();
  }
  std::shared_ptr<LocalToneMappingDataV1> adjusted = input.ltm_data;
  if (adjusts_tone()) {
    AddStatistics(run, input);
    ASSIGN_OR_RETURN(adjusted, tone_adjustment_context_->Process(input));
  }

  std::shared_ptr<CamDataDump> dump;
  if (options_.enable_tone_adjustment_dump) {
    dump = std::make_shared<CamDataDump>();
    dump->metadata.push_back(BuildToneAdjustmentDumpRecord(options_.tone_adjustment_mode, input));
  }
  run.SendToBatch(ltm_data_output_, adjusted);
  run.SendToBatch(dump_data_, dump);
  return OkStatus();
}

ToneAdjustmentInput BackendAutoExposureNode::DescribeFrame(const NodeRun& run, const RequestPayload& request) const {
  const CameraMetadata& settings = *request.request_metadata();
  const GraphConfiguration& configuration = graph_configuration_;
  const GraphConfiguration::StreamIds& ids = request.requested_output_streams();
  ToneAdjustmentInput input = {.shared_tone_setting = options_.shared_tone_setting,
                               .f_number = options_.f_number,
                               .min_iso = options_.min_iso,
                               .tone_tag_value = settings.GetFirst<int32_t>(tags::kNibbeType),
                               .tone_tag_floats = ReadToneFloats(settings),
                               .ltm_data = run.GetShared(ltm_data_input_)};
  if (!options_.use_default_stream_mode) {
    input.stream_mode = GetStreamMode(configuration.GetTunableUseCases(ids), configuration.GetTunableFormats(ids),
                                      configuration.GetCombinedTunableUsage(ids), settings);
  }
  const StatusOr<StreamInfo> stream =
      GetTuningStream(configuration, ids, settings.GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT),
                      settings.GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE));
  input.tuning_stream_color = GetTuningStreamConfig(stream.value_or(StreamInfo()), input.stream_mode);

  if (const AeFrameData* const ae = run.Get(ae_data_input_, run.batch_size() - 1)) {
    input.ae_brightness = ae->brightness;
    input.ae_algo_result = ae->algo_result;
    input.zova_ae_output = ae->zova;
    input.ae_frame_record = ae->led;
  } else {
    LOG_EVERY_N_SEC(INFO, 5) << "ae_data is frame drop. Pass empty data to controller";
  }
  if (const TuningPointSet* const points = run.Get(tuning_point_set_))
    input.tuning_point = points->GetPrimaryExposure();
  return input;
}

void BackendAutoExposureNode::AddStatistics(const NodeRun& run, ToneAdjustmentInput& input) const {
  const auto stats = CopyBundledPayloads(run.Get(exposure_stats_, run.batch_size() - 1));
  if (stats == nullptr || stats->GetPrimaryExposure() == nullptr) {
    LOG_EVERY_N_SEC(INFO, 5) << "exposure_stats is frame drop. Pass empty data to controller";
    return;
  }
  input.exposure_stats = stats->GetPrimaryExposure();
  input.rgby_histogram = ae_input_parser_->ParseRgbyHistograms(*input.exposure_stats);
}

Status BackendAutoExposureNode::ProcessSynchronizedInputs(NodeRun& run) {
  using Record = AeSynchronizedInput;
  ml_power_mode_.Update(*run.GetFrame(ml_dpm_mode_));
  const AeRequest* const request = run.Get(ml_request_);
  if (request == nullptr || ml_power_mode_.IsStandby() || GetNodeBypassSettings().bypass_ae) return OkStatus();
  const uint32_t camera = camera_id_.GetVorivuCameraHalIdDeprecated();
  if (options_.is_multicam && request->multicam_state && request->multicam_state->first_follower() == camera) {
    return OkStatus();
  }

  AeMlInput input = {request->ToInputHead(camera, /*throttle_control=*/nullptr)};
  input.parsed_ae = run.GetShared(ml_parsed_ae_, ml_parsed_ae_.window_params().size - 1);
  input.synchronized_input =
      GatherWindow<Record>(
          run, ml_sensor_properties_, From(ml_sensor_properties_, &Record::sensor_properties),
          From(ml_shutter_notification_, AddShutterTimes()),
          From(ml_detection_, &Record::aligned_detection_and_segmentation),
          From(awb_data_,
               [](Record& record, const AwbFrameData& data) { record.awb_data = data.GetColorCorrectionTransform(); }),
          From(white_balance_config_, &Record::white_balance_config),
          From(didoroviz_result_, &Record::didoroviz_result))
          .frames;

  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  ASSIGN_OR_RETURN(auto outputs, ae_context_->ProcessMl(input, performance), "Failed to process ML-AE");
  const auto result = std::make_shared<ZovaAeResult>(ZovaAeResult{std::move(outputs)});
  run.SendToBatch(ml_ae_result_output_, result);
  return OkStatus();
}

}  // namespace rezaz
