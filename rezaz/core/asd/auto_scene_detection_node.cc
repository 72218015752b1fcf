#include "rezaz/core/asd/auto_scene_detection_node.h"

#include <iterator>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/node_utils/batch_results.h"
#include "rezaz/core/node_utils/gather_window.h"
#include "rezaz/core/node_utils/shutter_times.h"
#include "rezaz/core/node_utils/three_a_inputs.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/three_a/input_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kLogging{"vendor.camera.debug.enable_scene_detection_logging", false,
                                  "the log has the detected scenes"};

constexpr size_t kExpectedResultEntries = 4;

struct Record : AsdFrameInputs {
  std::optional<int64_t> soe_timestamp;
};

ThreeAInputWindowConfig MakeWindowConfig(const AutoSceneDetectionNodeSpec& spec) {
  return {.period = spec.frame_skip,
          .delay = spec.input_delay,
          .sliding = spec.stats_input_window_size > 1,
          .stats_window_size = spec.stats_input_window_size};
}

// A payload that is already on its way. Without a result its readers learn that there is none, or why.
template <typename T>
class PendingResult {
 public:
  // `missing` tells the readers that the controller gave none.
  explicit PendingResult(std::string_view missing) : missing_(missing) {}
  ~PendingResult() { Complete(nullptr); }

  void Send(NodeRun& run, TypedOutputPort<FencedPayload<T>>& port) { run.SendToBatch(port, payload_); }

  void Fail(const Status& status) { payload_->fence.Signal(status); }

  void Complete(std::shared_ptr<T> result) {
    if (payload_->fence.IsSignaled()) return;
    payload_->payload = std::move(result);
    payload_->fence.Signal(payload_->payload != nullptr ? OkStatus() : UnavailableError(missing_));
  }

 private:
  const std::string_view missing_;
  const std::shared_ptr<FencedPayload<T>> payload_ = std::make_shared<FencedPayload<T>>();
};

void AddExposureData(Record& record, const AeFrameData& data) {
  record.led = data.led;
  record.algo_result = data.algo_result;
  record.brightness = data.brightness;
}

void AddStatistics(Record& record, const ExposureStats& stats) {
  record.stats = CopyBundledPayloads(&stats);
  record.primary_stats = record.stats->GetPrimaryExposure();
}

auto AddMask(AsdFrameInputs::Mask AsdFrameInputs::* member) {
  return [member](Record& record, const SegmentationMaskView&, const Frame& frame) {
    record.*member = {frame.GetSharedPayload<SegmentationMaskView>().value_or(nullptr), frame.GetAbsoluteFrameNumber()};
  };
}

}  // namespace

StatusOr<std::shared_ptr<AutoSceneDetectionNode>> AutoSceneDetectionNode::Make(std::string_view name,
                                                                               const DeviceContext& device_context,
                                                                               const AutoSceneDetectionNodeSpec& spec,
                                                                               const CameraId& camera_id) {
  const PerfTrace trace(0, "AutoSceneDetectionNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.scene_detection, device_context.GetController<AutoSceneDetectionController>(),
                   name << " failed to get AutoSceneDetectionController from device_context.");
  ASSIGN_OR_RETURN(controllers.model_specific_data, device_context.GetController<ModelSpecificDataController>(),
                   name << " failed to get ModelSpecificDataController from device_context.");
  ASSIGN_OR_RETURN(controllers.calibration_data, device_context.GetController<CalibrationDataController>(camera_id),
                   name << " failed to get CalibrationDataController for camera_id(" << CameraIdToString(camera_id)
                        << ") from device_context.");
  SideSensors::Controllers sensors = {.ambient_light =
                                          device_context.GetController<AmbientLightController>().value_or(nullptr)};
  ASSIGN_OR_RETURN(sensors.motion, device_context.GetController<MotionSensorController>(),
                   name << " failed to get MotionSensorController from device_context.");
  CHECK_GT(spec.stats_input_window_size, 0);
  return std::make_shared<AutoSceneDetectionNode>(name, std::move(controllers),
                                                  std::make_unique<SideSensors>(std::string(name), std::move(sensors)),
                                                  spec, camera_id);
}

AutoSceneDetectionNode::AutoSceneDetectionNode(std::string_view name, Controllers controllers,
                                               std::unique_ptr<SideSensors> side_sensors,
                                               const AutoSceneDetectionNodeSpec& spec, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, {.async_start = true}),
      spec_(spec),
      camera_id_(camera_id),
      controllers_(std::move(controllers)),
      side_sensors_(std::move(side_sensors)),
      logs_results_(kLogging.Get() || kEnableAutoFeatureParityValidation.Get()),
      power_mode_(camera_id, /*throttle=*/nullptr),
      request_("request", {.skip = spec.frame_skip}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = spec.frame_skip}),
      throttle_control_("throttle_control", {.skip = spec.frame_skip}),
      sensor_properties_("sensor_properties", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      shutter_notification_("shutter_notification", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      stats_("stats", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      ae_data_("ae_data", MakeSlidingWindowParams(MakeWindowConfig(spec))),
      face_detection_("face_detection", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      yuv_image_("yuv_image", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      be_yuv_image_("be_yuv_image", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      rgb_image_("rgb_image", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      crop_roi_("crop_roi", MakeSlidingWindowParams(MakeWindowConfig(spec))),
      mcsegmenter_class_mask_("mcsegmenter_class_mask", MakeDelayedWindowParams(MakeWindowConfig(spec))),
      mcsegmenter_class_probability_mask_("mcsegmenter_class_probability_mask",
                                          MakeDelayedWindowParams(MakeWindowConfig(spec))),
      mcsegmenter_person_probability_mask_("mcsegmenter_person_probability_mask",
                                           MakeDelayedWindowParams(MakeWindowConfig(spec))),
      mlb_stage_probability_("mlb_stage_probability", MakeDelayedWindowParams(MakeWindowConfig(spec))) {
  AddNamedInputGroup("asd_process_group", GetEnabledInputs(),
                     EnabledOutputs({{&scene_detect_data_},
                                     {&stage_detection_result_},
                                     {&metadata_},
                                     {&didoroviz_result_, spec.produce_didoroviz_result},
                                     {&corvane_result_, spec.produce_corvane_result}}),
                     {.thread_config = {Priority::kHigh, CpuAffinity::kAuto, ProcessGroup::kCameraServicePower}});
}

AutoSceneDetectionNode::~AutoSceneDetectionNode() = default;

std::vector<InputPort*> AutoSceneDetectionNode::GetEnabledInputs() {
  const bool takes_masks = spec_.use_segmenter_masks && controllers_.scene_detection->AsdCapabilityQuery();
  return EnabledInputs({{&request_},
                        {&throttle_control_},
                        {&crop_roi_},
                        {&dpm_mode_, spec_.use_dpm_mode},
                        {&sensor_properties_, spec_.use_sensor_properties},
                        {&shutter_notification_, spec_.use_shutter_notification},
                        {&stats_, spec_.use_stats},
                        {&ae_data_, spec_.use_ae_data},
                        {&face_detection_, spec_.use_face_detection},
                        {&yuv_image_, spec_.use_yuv_image},
                        {&be_yuv_image_, spec_.use_be_yuv_image},
                        {&rgb_image_, spec_.use_rgb_image},
                        {&mcsegmenter_class_mask_, takes_masks},
                        {&mcsegmenter_class_probability_mask_, takes_masks},
                        {&mcsegmenter_person_probability_mask_, takes_masks},
                        {&mlb_stage_probability_, spec_.use_stage_probability}});
}

Status AutoSceneDetectionNode::StartImpl() {
  CHECK(sensor_mode_.HasValue()) << *this << " missing sensor mode.";
  CHECK(scaled_yuv_image_size_.HasValue()) << *this << " missing scaled yuv image size.";
  CHECK(!spec_.use_rgb_image || scaled_rgb_image_size_.HasValue()) << *this << " missing scaled rgb image size.";
  RETURN_IF_ERROR(side_sensors_->Acquire());
  ASSIGN_OR_RETURN(const CameraCharacteristics* characteristics,
                   controllers_.model_specific_data->GetCameraCharacteristics(camera_id_),
                   *this << " failed to get camera characteristics.");
  CHECK(characteristics != nullptr) << *this << ": null camera_characteristics";
  ASSIGN_OR_RETURN(const auto calibration, controllers_.calibration_data->GetWhiteBalanceCalibration(),
                   "failed to get white balance data from calibration controller.");

  const PerfTrace trace(0, "asd controller acquire context");
  const AsdConfigData config = {
      .camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
      .scaled_yuv_image_size = scaled_yuv_image_size_.Get(),
      .scaled_rgb_image_size = spec_.use_rgb_image ? std::optional(scaled_rgb_image_size_.Get()) : std::nullopt,
      .camera_characteristics = characteristics,
      .sensor_mode = &sensor_mode_.Get(),
      .white_balance_calibration = &calibration};
  MutexLock lock(mutex_);
  context_.reset();  // the algorithm serves one session of a camera
  ASSIGN_OR_RETURN(context_, controllers_.scene_detection->ConfigureForSession({camera_id_, GetInstanceName()}, config),
                   " failed to get create context from ASD controller [" << GetInstanceName() << "]");
  if (kEnableAutoFeatureParityValidation.Get()) LOG(INFO) << "ASD acquiring context ready.";
  return OkStatus();
}

Status AutoSceneDetectionNode::StopImpl() {
  side_sensors_->Release();
  power_mode_.Reset();
  MutexLock lock(mutex_);
  context_.reset();
  return OkStatus();
}

// Waits for a detection that runs.
void AutoSceneDetectionNode::Flush(const FlushMarks&) {
  MutexLock lock(mutex_);
  if (context_ != nullptr) context_->Flush().IgnoreError();
}

Status AutoSceneDetectionNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  if (const Frame* const dpm_frame = run.GetFrame(dpm_mode_)) power_mode_.Update(*dpm_frame);
  const AsdRequest* const request = run.Get(request_);
  if (request == nullptr || power_mode_.IsStandby()) return run.Finish();

  PendingResult<SceneDetectData> scene("ASD controller returned no SceneDetectData");
  PendingResult<StageDetectionResult> stage("ASD controller returned no StageDetectionResult");
  PendingResult<DidorovizResult> didoroviz("ASD controller returned no DidorovizResult");
  PendingResult<CorvaneResult> corvane("ASD controller returned no CorvaneResult");
  scene.Send(run, scene_detect_data_);
  stage.Send(run, stage_detection_result_);
  didoroviz.Send(run, didoroviz_result_);
  corvane.Send(run, corvane_result_);

  const BatchMetadata metadata(run.batch_size(), kExpectedResultEntries);
  StatusOr<AsdResult> result = Detect(run, *request, metadata.pointers());
  if (!result.ok()) {
    scene.Fail(result.status());
    stage.Fail(result.status());
    didoroviz.Fail(result.status());
    corvane.Fail(result.status());
    return run.Finish(result.status());
  }
  if (logs_results_) Log(*result);
  if (spec_.write_scene_scores_metadata && result->scene_detect_data != nullptr) {
    std::vector<float> scores;
    for (const auto& [id, score] : result->scene_detect_data->scores)
      scores.insert(scores.end(), {static_cast<float>(id), score});
    UpdateMetadataOrDie(tags::kSceneScores, scores, metadata[0].get());
  }
  stage.Complete(std::move(result->stage_detection_result));
  scene.Complete(std::move(result->scene_detect_data));
  didoroviz.Complete(std::move(result->didoroviz_result));
  corvane.Complete(std::move(result->corvane_result));
  for (int32_t index = 0; index < run.batch_size(); ++index)
    run.Send(metadata_, SharedMetadataSource(camera_id_, metadata[index]), index);
  return run.Finish();
}

StatusOr<AsdResult> AutoSceneDetectionNode::Detect(const NodeRun& run, const AsdRequest& request,
                                                   std::span<CameraMetadata* const> metadata) {
  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  AsdControllerInput input = AssembleInput(run, request);
  MutexLock lock(mutex_);
  RETURN_IF_ERROR(context_->ParseInputs(input));
  if (spec_.bypass) return AsdResult();
  return context_->Process(input, metadata, performance);
}

AsdControllerInput AutoSceneDetectionNode::AssembleInput(const NodeRun& run, const AsdRequest& request) {
  AsdControllerInput input = {
      request.ToInputHead(camera_id_.GetVorivuCameraHalIdDeprecated(), run.Get(throttle_control_))};
  SideSensors& sensors = *side_sensors_;
  if (spec_.use_stats) {
    // clang-format off
    GatheredWindow<Record> window = GatherWindow<Record>(
        run, stats_,
        From(stats_, AddStatistics),
        From(sensor_properties_, &Record::sensor_properties),
        From(shutter_notification_, AddShutterTimes()),
        From(ae_data_, AddExposureData),
        From(face_detection_, &Record::face_detection),
        From(yuv_image_, &Record::yuv_image),
        From(be_yuv_image_, &Record::be_yuv_image),
        From(rgb_image_, &Record::rgb_image),
        From(crop_roi_, [](Record& record, const CropRoi& crop) { record.crop_roi = crop.rect; }),
        From(mcsegmenter_class_mask_, AddMask(&AsdFrameInputs::class_mask)),
        From(mcsegmenter_class_probability_mask_, AddMask(&AsdFrameInputs::class_probability_mask)),
        From(mcsegmenter_person_probability_mask_, AddMask(&AsdFrameInputs::person_probability_mask)),
        From(mlb_stage_probability_, [](Record& record, const StageDetectionProbability& stage, const Frame& frame) {
          record.stage_probability = stage.probability;
          record.stage_probability_frame_number = frame.GetAbsoluteFrameNumber();
        }));
    // clang-format on
    input.gravity_samples = sensors.gravity().QueryMotionSamples(window, sensor_mode_.Get());
    input.gyro_samples = sensors.gyro().QueryMotionSamples(window, sensor_mode_.Get());
    for (SynchronizedFrame<Record>& frame : window.frames) {
      frame.input->start_of_exposure = frame.input->soe_timestamp;
      input.synchronized_input.push_back({std::move(frame.input), frame.frame_number, frame.relative_frame_number});
    }
  }
  input.device_orientation = sensors.GetDeviceOrientation();
  input.ambient_light = sensors.GetAmbientLight();
  input.process_time = absl::Now();
  if (const CameraMetadata* const settings = request.settings.get()) {
    input.tag_db = settings->GetFirst<int32_t>(tags::kSceneDetectionInput1);
    if (const auto pair = settings->GetEntryData<int64_t>(tags::kSceneDetectionInput2); pair.size() == 2)
      input.tag_dc = {pair[0], pair[1]};
    input.tag_dd = settings->GetFirst<int32_t>(tags::kSceneDetectionInput3);
    input.tag_de = settings->GetFirst<int64_t>(tags::kSceneDetectionInput4);
  }
  return input;
}

void AutoSceneDetectionNode::Log(const AsdResult& result) const {
  LOG_EVERY_N_SEC(INFO, 1) << (result.stage_detection_result != nullptr
                                   ? fmt::format("Stage detection probability: {}",
                                                 result.stage_detection_result->probability)
                                   : "No stage detection result");
  std::string scenes = "No scene detection result";
  if (result.scene_detect_data != nullptr) {
    scenes = "Scene detected result: ";
    for (const auto& [id, score] : result.scene_detect_data->scores)
      fmt::format_to(std::back_inserter(scenes), "{:2d}: {:.2f} ", id, score);
  }
  LOG_EVERY_N_SEC(INFO, 1) << scenes;
  if (result.didoroviz_result == nullptr) {
    LOG_EVERY_N_SEC(INFO, 1) << "No didoroviz result";
    return;
  }
  const DidorovizResult& didoroviz = *result.didoroviz_result;
  std::string confidence = "Didoroviz confidence: ";
  for (size_t i = 0; i < std::min<size_t>(didoroviz.count, didoroviz.entries.size()); ++i) {
    const auto& [a, b, c, d] = didoroviz.entries[i].values;
    fmt::format_to(std::back_inserter(confidence), "[{:d}]: ({:.2f}, {:.2f}, {:.2f}, {:.2f}), ", i, a, b, c, d);
  }
  LOG_EVERY_N_SEC(INFO, 1) << "Didoroviz status: " << didoroviz.status << "; Didoroviz data num: " << didoroviz.count
                           << "; " << confidence;
}

}  // namespace rezaz
