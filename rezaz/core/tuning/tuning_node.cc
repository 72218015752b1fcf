#include "rezaz/core/tuning/tuning_node.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/node_utils/snapshot_nodes.h"
#include "rezaz/utils/scaler/crop_calculator.h"
#include "rezaz/utils/three_a/algo_parsers/frame_skip_director.h"
#include "rezaz/utils/tuning/tuning_utils.h"
#include "rezaz_iq/controller/tuning_proto_conversions.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/provider/tuning_properties.h"
#include "rezaz_iq/z3agui/intercept_proto.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using rezaz_api::StreamMode;

constexpr float kUnknownLensPosition = 0.5f;
constexpr uint8_t kVendorNightSceneMode = 106;
constexpr uint32_t kTuningPointDumpType = 1;

// What a request without any tunable stream is tuned for.
const StreamInfo& DefaultStream() {
  static const StreamInfo stream = {.format = HalPixelFormat::YCBCR_420_888,
                                    .width = 4032,
                                    .height = 3024,
                                    .stream_type = rezaz_api::StreamType::kInput,
                                    .is_tunable = true};
  return stream;
}

// Where two back ends share the requests, each has one mode.
std::optional<StreamMode> GetFixedStreamMode(const TuningNodeSpec& spec) {
  if (spec.vuzivaz64_enabled && kChipRevision >= ChipRevision{13} && kEnableVuzivaz64SeparateBackendPath.Get()) {
    return spec.is_for_rawish_pipeline ? StreamMode::kVideoRecording : StreamMode::kVideoPreview;
  }
  if (spec.devoza_enabled) return spec.is_for_rawish_pipeline ? StreamMode::kRawish : StreamMode::kStillPreview;
  return std::nullopt;
}

// Which of the short, medium and long exposure a set holds.
Span<const int32_t> ExposuresOf(ExposureMode mode) {
  static constexpr int32_t kAll[] = {0, 1, 2};
  static constexpr int32_t kShortAndLong[] = {0, 2};
  if (mode == ExposureMode::kDualExposure) return kShortAndLong;
  return {kAll, GetExposureCount(mode)};
}

ExposureMode GetSensorExposureMode(const SensorProperties* sensor) {
  return sensor != nullptr && sensor->exposure_set ? sensor->exposure_set->exposures.GetMode()
                                                   : ExposureMode::kSingleExposure;
}

}  // namespace

// A pointer is null when its port is off or has a drop.
struct TuningNode::FrameInputs {
  const CameraMetadata& settings() const { return *request.request_metadata(); }

  int64_t frame_number;
  const RequestPayload& request;
  const ExposureConfig* exposure_config;
  const AeFrameData* ae;
  const AwbFrameData* awb;
  const SensorProperties* sensor;
  const ActuatorPosition* actuator_position;
  const ScalerRequest* preview_scaler;
  const ScalerRequest* video_scaler;
  const ScalerRequest* pre_scaler;
  std::optional<uint8_t> capture_intent = settings().GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT);
  std::optional<uint8_t> af_mode = settings().GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE);
};

StatusOr<std::shared_ptr<TuningNode>> TuningNode::Make(std::string_view name, const DeviceContext& device_context,
                                                       GraphConfiguration graph_configuration,
                                                       const TuningNodeSpec& spec, const CameraId& camera_id,
                                                       std::optional<int32_t> default_stream_id) {
  const PerfTrace trace(0, "TuningNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<TuningController>(),
                   "TuningNode failed to get TuningController from device_context");
  ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   "ModelSpecificDataController not found in device context");
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics, model_data->GetCameraCharacteristics(camera_id),
                   "failed to get camera characteristics.");
  CHECK(camera_characteristics != nullptr) << "null camera_characteristics";
  if (camera_characteristics->lens_infos.empty()) {
    return FailedPreconditionError("no lens information in camera characteristics.");
  }
  return std::make_shared<TuningNode>(
      name, std::move(controller), device_context.GetController<DebugInterceptController>().value_or(nullptr),
      std::move(graph_configuration), spec, camera_id, camera_characteristics->lens_infos.front(), default_stream_id);
}

TuningNode::TuningNode(std::string_view name, std::shared_ptr<TuningController> tuning_controller,
                       std::shared_ptr<DebugInterceptController> debug_intercept_controller,
                       GraphConfiguration graph_configuration, const TuningNodeSpec& spec, const CameraId& camera_id,
                       const LensDescription& lens, std::optional<int32_t> default_stream_id)
    : Node(name, /*instance_parallelizable=*/false, {.should_start_first = true}),
      tuning_controller_(std::move(tuning_controller)),
      debug_intercept_controller_(std::move(debug_intercept_controller)),
      graph_configuration_(std::move(graph_configuration)),
      spec_(spec),
      camera_id_(camera_id),
      lens_(lens),
      default_stream_id_(default_stream_id),
      fixed_stream_mode_(GetFixedStreamMode(spec)),
      serves_snapshots_(ServesSnapshotsOnly(name)),
      enable_tuning_usecase_log_(kEnableTuningUsecaseLog.Get()),
      enable_color_space_logs_(kEnableColorSpaceLogs.Get()),
      request_("request",
               MetadataAccessList(absl::flat_hash_set<uint32_t>{ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_CAPTURE_INTENT,
                                                                ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST,
                                                                ANDROID_CONTROL_SCENE_MODE, ANDROID_FLASH_MODE}),
               window_),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), window_) {
  const bool realtime = spec.realtime_scheduling;
  AddInputGroup(EnabledInputs({{&request_},
                               {&dpm_mode_},
                               {&exposure_configs_},
                               {&ae_frame_data_},
                               {&awb_frame_data_},
                               {&sensor_per_frame_property_},
                               {&preview_scaler_request_, spec.has_preview_scaler_request},
                               {&video_scaler_request_, spec.has_video_scaler_request},
                               {&pre_scaler_request_, spec.has_pre_scaler_request},
                               {&actuator_position_, spec.has_actuator_position}}),
                EnabledOutputs({{&tuning_point_set_}, {&response_metadata_}, {&cam_data_dump_, spec.dump_flags.any()}}),
                {.thread_config = {.priority = realtime ? Priority::kRealtime : Priority::kHigh},
                 .push_mode = realtime ? PushToQueueMode::kWakeThread : PushToQueueMode::kNormal});
}

Status TuningNode::StartImpl() {
  if (!sensor_mode_info_.HasValue()) return FailedPreconditionError("sensor mode info deferrable is unset");
  if (spec_.has_pre_scaler_request && pre_scaler_crop_calculator_ == nullptr) {
    return FailedPreconditionError("pre scaler crop calculator is unset");
  }
  return OkStatus();
}

Status TuningNode::StopImpl() {
  power_mode_.Reset();
  lens_position_.reset();
  frame_counter_ = 0;
  MutexLock lock(mutex_);
  last_use_case_.reset();
  return OkStatus();
}

void TuningNode::DumpState(std::ostream& out) {
  MutexLock lock(mutex_);
  out << "Most recently computed UseCase: " << (last_use_case_ ? last_use_case_->ToString() : "N/A") << "\n";
}

Status TuningNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(ProcessRequest(run));
}

Status TuningNode::ProcessRequest(NodeRun& run) {
  if (power_mode_.Update(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) {
    frame_counter_ = 0;
    return OkStatus();
  }
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr || request->request_metadata() == nullptr) {
    if (!serves_snapshots_) LOG_EVERY_N_SEC(INFO, 1) << "TuningNode producing frame drop because request frame is drop";
    return OkStatus();
  }
  if (frame_counter_ < std::numeric_limits<int32_t>::max()) ++frame_counter_;

  const FrameInputs inputs = {
      .frame_number = run.frame_number(),
      .request = *request,
      .exposure_config = run.Get(exposure_configs_),
      .ae = run.Get(ae_frame_data_),
      .awb = run.Get(awb_frame_data_),
      .sensor = run.Get(sensor_per_frame_property_),
      .actuator_position = run.Get(actuator_position_),
      .preview_scaler = GetScalerRequest(run, preview_scaler_request_, "preview scaler request port frame drop"),
      .video_scaler = GetScalerRequest(run, video_scaler_request_, "video scaler request port frame drop"),
      .pre_scaler = GetScalerRequest(run, pre_scaler_request_, "Frame drops on pre_scaler_request"),
  };
  ASSIGN_OR_RETURN(const TuningPointSet points, ComputeTuningPoints(inputs));
  const TuningPoint& first = *points.GetFirstExposure();
  performance_analyzer().RecordTuning(
      request->camera_id().GetVorivuCameraHalIdDeprecated(), run.frame_number(),
      tuning_controller_->GetTuningSensorMode(first).value_or(zeruzeve::INVALID_SENSOR_MODE));
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  RETURN_IF_ERROR(tuning_controller_->FillResponseMetadata(first, metadata.get()));

  run.Send(response_metadata_, SharedMetadataSource(camera_id_, std::move(metadata)));
  run.SendToBatch(tuning_point_set_, points);
  run.SendToBatch(cam_data_dump_, MakeDump(points));
  if (serves_snapshots_) LOG(INFO) << GetInstanceName() << " successfully produced the tuning outputs";
  for (const auto& point : points.set()) RETURN_IF_ERROR(tuning_controller_->EnqueueTuningPoint(point));
  return OkStatus();
}

const ScalerRequest* TuningNode::GetScalerRequest(const NodeRun& run, const TypedInputPort<ScalerRequest>& port,
                                                  std::string_view drop_text) const {
  const ScalerRequest* const request = run.Get(port);
  if (request == nullptr && run.GetFrame(port) != nullptr) LOG_EVERY_N_SEC(INFO, 1) << drop_text;
  return request;
}

std::shared_ptr<CamDataDump> TuningNode::MakeDump(const TuningPointSet& points) const {
  if (!spec_.dump_flags.proto) return nullptr;
  auto dump = std::make_shared<CamDataDump>();
  auto point = points.set().begin();
  for (const int32_t exposure : ExposuresOf(points.GetMode())) {
    auto record = std::make_shared<TuningMetadataHolder<zeruzeve::TuningPoint>>(kTuningPointDumpType, exposure);
    tuning_controller_->FillTuningPointDebugMetadata(**point++, &record->payload);
    dump->metadata.push_back(std::move(record));
  }
  return dump;
}

StatusOr<TuningPointSet> TuningNode::ComputeTuningPoints(const FrameInputs& inputs) {
  const GraphConfiguration::StreamIds ids = GetRequestedStreamIds(inputs);
  const auto wanted_use_case = spec_.is_for_rawish_pipeline && spec_.devoza_enabled
                                   ? std::optional(rezaz_api::StreamUseCase::kVendor2)
                                   : std::nullopt;
  const StreamInfo stream =
      GetTuningStream(graph_configuration_, ids, inputs.capture_intent, inputs.af_mode, wanted_use_case)
          .value_or(DefaultStream());
  const Size stream_size = {static_cast<int32_t>(stream.width), static_cast<int32_t>(stream.height)};
  const UseCase use_case = MakeUseCase(inputs, stream, ChooseStreamMode(inputs, ids));
  const TuningSensorState state = {sensor_mode_info_.Get(), stream_size, inputs.request.camera_id().GetModuleSpec(),
                                   lens_};
  NoteUseCase(use_case, state, stream);

  RETURN_IF_ERROR(UpdateCoordinates(inputs, use_case.stream_mode()));
  if (inputs.actuator_position != nullptr) lens_position_ = inputs.actuator_position->value;
  OfferCoordinatesToDebugGui(inputs);

  const TuningStreamInfo stream_info = {static_cast<int64_t>(stream.format), stream_size,
                                        static_cast<uint32_t>(stream.usage)};
  absl::InlinedVector<std::shared_ptr<TuningPoint>, 2> points;
  for (const int32_t exposure : ExposuresOf(spec_.output_exposure_mode)) {
    points.push_back(tuning_controller_->CreateTuningPoint(use_case, state, coordinates_[exposure], stream_info,
                                                           inputs.frame_number));
  }
  return TuningPointSet(ExposureSetBase(spec_.output_exposure_mode, std::move(points)));
}

int32_t TuningNode::StreamIdOf(const ScalerOutputSpec& output) const {
  return output.jpeg_input ? default_stream_id_.value_or(output.stream_id) : output.stream_id;
}

// Those that come through this node's scalers.
GraphConfiguration::StreamIds TuningNode::GetRequestedStreamIds(const FrameInputs& inputs) const {
  GraphConfiguration::StreamIds ids;
  for (const ScalerRequest* scaler : {inputs.preview_scaler, inputs.video_scaler, inputs.pre_scaler}) {
    if (scaler == nullptr) continue;
    for (const std::optional<ScalerOutputSpec>& output : scaler->requested_outputs) {
      if (output && inputs.request.requested_output_streams().contains(StreamIdOf(*output)))
        ids.insert(StreamIdOf(*output));
    }
  }
  return ids;
}

StreamMode TuningNode::ChooseStreamMode(const FrameInputs& inputs, const GraphConfiguration::StreamIds& ids) const {
  if (fixed_stream_mode_.has_value()) return *fixed_stream_mode_;
  return GetStreamMode(graph_configuration_.GetTunableUseCases(ids), graph_configuration_.GetTunableFormats(ids),
                       graph_configuration_.GetCombinedTunableUsage(ids), inputs.settings());
}

UseCase TuningNode::MakeUseCase(const FrameInputs& inputs, const StreamInfo& stream, StreamMode stream_mode) const {
  const bool torch = inputs.settings().GetFirst<uint8_t>(ANDROID_FLASH_MODE) == ANDROID_FLASH_MODE_TORCH;
  const std::optional<uint8_t> scene = inputs.settings().GetFirst<uint8_t>(ANDROID_CONTROL_SCENE_MODE);
  const bool dusk_vision = scene == ANDROID_CONTROL_SCENE_MODE_NIGHT ||
                           scene == ANDROID_CONTROL_SCENE_MODE_NIGHT_PORTRAIT || scene == kVendorNightSceneMode;
  const auto [color_space, dynamic_range_profile] = GetTuningStreamConfig(stream, stream_mode);
  if (enable_color_space_logs_) {
    LOG(INFO) << "Request ID: " << inputs.request.request_id() << " StreamMode: " << rezaz_api::ToString(stream_mode)
              << " reference: " << DataSpaceToString(color_space);
  }
  return UseCase(stream_mode, torch, spec_.dezori_enabled, dusk_vision, spec_.is_camera_app_zir_or_face_auth,
                 color_space, dynamic_range_profile, spec_.face_auth_session_type, spec_.vuzivaz64_enabled,
                 spec_.video_bokeh_enabled, spec_.devoza_enabled, /*reprocessing_enabled=*/false,
                 spec_.is_for_rawish_pipeline);
}

void TuningNode::NoteUseCase(const UseCase& use_case, const TuningSensorState& state, const StreamInfo& stream) {
  {
    MutexLock lock(mutex_);
    if (std::exchange(last_use_case_, use_case) == use_case || !enable_tuning_usecase_log_) return;
  }
  LOG(INFO) << "TuningUsecaseInfo: " << use_case.ToString();
  LOG(INFO) << "TuningUsecaseInfo: " << state.sensor_mode.DebugStr();
  LOG(INFO) << "TuningUsecaseInfo: TuningSensorSpec: " << state.module_spec;
  LOG(INFO) << "TuningUsecaseInfo: stream_info: " << (stream == DefaultStream() ? "kDefaultStream" : stream.DebugStr());
}

Status TuningNode::UpdateCoordinates(const FrameInputs& inputs, StreamMode stream_mode) {
  const bool has_ae = inputs.ae != nullptr && HasTuningInputs(*inputs.ae);
  if (inputs.exposure_config == nullptr || !has_ae || inputs.awb == nullptr) {
    for (TuningCoordinates& coordinates : coordinates_) coordinates.frame_count = frame_counter_;
    if (inputs.ae != nullptr && !has_ae) {
      LOG_EVERY_N_SEC(WARNING, 1) << "TuningNode is using cached tuning point because:ae_frame_data is invalid";
    } else {  // as in every flush
      LOG_EVERY_N_SEC(INFO, 1) << "TuningNode is using cached tuning point because:"
                               << (inputs.exposure_config == nullptr ? " exposure_config_frame is drop" : "")
                               << (inputs.ae == nullptr ? " ae_data_frame is drop" : "")
                               << (inputs.awb == nullptr ? " awb_data_frame is drop" : "");
    }
    return OkStatus();
  }

  ASSIGN_OR_RETURN(const PreScaled pre_scaled, ComputePreScaling(inputs));
  const float scaler_ratio = ComputeMainScalerRatio(inputs, stream_mode, pre_scaled);
  if (!(scaler_ratio > 0 && pre_scaled.ratio > 0)) return InvalidArgumentError("The crop of a scaler is empty.");
  FrameExposure exposure = {*inputs.ae, *inputs.awb, inputs.sensor, GetSensorExposureMode(inputs.sensor)};
  if (inputs.exposure_config->IsManualExposure()) {
    constexpr float kNoBoost = 100;
    const auto boost = inputs.settings().GetFirst<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST);
    exposure.sensitivity_boost = boost.value_or(kNoBoost) / kNoBoost;
  }
  ASSIGN_OR_RETURN(coordinates_, ComputeExposureCoordinates(
                                     exposure, {.scaler_ratio = scaler_ratio,
                                                .pre_scaler_ratio = pre_scaled.ratio,
                                                .frame_count = frame_counter_,
                                                .lens_position = lens_position_.value_or(kUnknownLensPosition),
                                                .device_skin_temperature = inputs.request.device_skin_temperature(),
                                                .amberlyn_value = spec_.amberlyn_value,
                                                .inv_scaler_ratio = 1 / scaler_ratio,
                                                .inv_pre_scaler_ratio = 1 / pre_scaled.ratio}));
  return OkStatus();
}

StatusOr<TuningNode::PreScaled> TuningNode::ComputePreScaling(const FrameInputs& inputs) const {
  const Size sensor_size = sensor_mode_info_.Get().output_image_size;
  const NormalizedCrop& sensor_crop = sensor_mode_info_.Get().sensor_crop;
  if (inputs.pre_scaler != nullptr) CHECK_EQ(inputs.pre_scaler->requested_outputs.size(), 1u);
  if (inputs.pre_scaler == nullptr || !inputs.pre_scaler->requested_outputs.front().has_value()) {
    return PreScaled{.crop = sensor_crop, .size = sensor_size};
  }
  const Size size = inputs.pre_scaler->requested_outputs.front()->size;
  ASSIGN_OR_RETURN(const Rect pixels,
                   pre_scaler_crop_calculator_->Calculate(inputs.frame_number, sensor_size, sensor_crop, size,
                                                          inputs.pre_scaler->crop));
  const float x_scale = sensor_crop.width() / sensor_size.width;
  const float y_scale = sensor_crop.height() / sensor_size.height;
  return PreScaled{.ratio = static_cast<float>(pixels.width()) / size.width,
                   .crop = {sensor_crop.x() + pixels.left() * x_scale, sensor_crop.y() + pixels.top() * y_scale,
                            pixels.width() * x_scale, pixels.height() * y_scale},
                   .size = size};
}

// Of the first output whose stream is for what the whole request is for.
float TuningNode::ComputeMainScalerRatio(const FrameInputs& inputs, StreamMode stream_mode,
                                         const PreScaled& pre_scaled) const {
  const auto is_main_output = [&](const std::optional<ScalerOutputSpec>& output) {
    const StreamInfo* const stream = output ? graph_configuration_.FindStream(StreamIdOf(*output)) : nullptr;
    if (stream == nullptr || !stream->is_tunable) return false;
    const auto mode =
        GetStreamTuningMode(stream->use_case, stream->format, stream->usage, inputs.capture_intent, inputs.af_mode);
    return mode.ok() && *mode == stream_mode;
  };
  for (const ScalerRequest* scaler : {inputs.preview_scaler, inputs.video_scaler}) {
    if (scaler == nullptr) continue;
    const auto main = std::ranges::find_if(scaler->requested_outputs, is_main_output);
    if (main == scaler->requested_outputs.end() || (*main)->size.width < 1 || (*main)->size.height < 1) continue;
    return ComputeScalerRatio(scaler->crop.RelativeTo(pre_scaled.crop), pre_scaled.size, (*main)->size);
  }
  if (inputs.preview_scaler != nullptr || inputs.video_scaler != nullptr) {
    LOG_EVERY_N_SEC(INFO, 2) << "Cannot get main scaler output size from scaler request node";
  }
  return 1;
}

void TuningNode::OfferCoordinatesToDebugGui(const FrameInputs& inputs) {
  auto* const manager = debug_intercept_controller_ ? debug_intercept_controller_->GetCommunicationManager() : nullptr;
  if (manager == nullptr || !CanIntercept(*manager)) return;
  constexpr std::string_view kExposureNames[] = {"short", "medium", "long"};
  for (size_t i = 0; i < coordinates_.size(); ++i) {
    zeruzeve::LevelCoordinates message;
    FillLevelCoordinatesProto(coordinates_[i], &message);
    if (InterceptProto(*manager, InterceptKeyOf(message, kExposureNames[i]), message, inputs.frame_number,
                       inputs.request.camera_id().GetVorivuCameraHalIdDeprecated())) {
      coordinates_[i] = FromLevelCoordinatesProto(message);
    }
  }
}

}  // namespace rezaz
