#include "rezaz/core/af_meta/auto_focus_meta_node.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr size_t kMostDacSamples = 7;

// Which tags come from which input.
constexpr uint32_t kMeteringTags[] = {tags::kAfFrameBlob};
constexpr uint32_t kLensMovementTags[] = {tags::kLensMovementBlob,    ANDROID_LENS_FOCUS_DISTANCE,
                                          ANDROID_LENS_STATE,         ANDROID_LENS_FOCUS_RANGE,
                                          tags::kObjectDistanceRange, tags::kTofTargetDistance};
constexpr uint32_t kDebugTags[] = {tags::kAfDebugInfo, tags::kAfDebugData, tags::kAfVideoDebugData};
constexpr uint32_t kDebugUiTags[] = {tags::kAfDebugUi};

// `source` and its metadata may be null.
void CopyTags(std::span<const uint32_t> wanted, const auto* source, CameraMetadata& response) {
  if (source == nullptr || source->metadata == nullptr) return;
  for (const uint32_t tag : wanted) CopyMetadataTag(tag, *source->metadata, &response);
}

void CopyPublicTags(const CameraMetadata& from, CameraMetadata& response) {
  const tags::VendorTagMap& vendor_tags = *tags::GetTagMap();
  for (const uint32_t tag : GetTagsFromMetadata(from)) {
    const auto vendor_tag = vendor_tags.find(tag);
    if (vendor_tag == vendor_tags.end() || !vendor_tag->second.is_debug) CopyMetadataTag(tag, from, &response);
  }
}

void AddMeteringRegion(const AfFrameData& metering, CameraMetadata& response) {
  if (metering.metering_rois.empty()) {
    LOG_EVERY_N_SEC(INFO, 5) << "af metering metadata failure: no valid metering roi";
    return;
  }
  const auto& [rect, weight] = metering.metering_rois.front();
  const auto whole = [](float value) { return SaturatingRound<int32_t>(value); };
  const std::array region = {whole(rect.left()), whole(rect.top()), whole(rect.right()), whole(rect.bottom()), weight};
  UpdateMetadataOrDie(tags::kAfMeteringRegion, region, &response);
}

WindowParams Newest(const AutoFocusMetadataNode::Spec& spec, int32_t frames_ahead) {
  return {.skip = spec.batch_size, .offset = frames_ahead, .acceptable_slack = WindowParams::kAlwaysReady};
}

}  // namespace

StatusOr<std::shared_ptr<AutoFocusMetadataNode>> AutoFocusMetadataNode::Make(std::string_view name,
                                                                             const DeviceContext& device_context,
                                                                             const Spec& spec,
                                                                             const CameraId& camera_id) {
  const PerfTrace trace(0, "AutoFocusMetadataNode::Make");
  ASSIGN_OR_RETURN(auto actuator, device_context.GetController<ActuatorController>(camera_id),
                   name << " failed to get ActuatorController for camera_id(" << CameraIdToString(camera_id)
                        << ") from device_context.");
  return std::make_shared<AutoFocusMetadataNode>(name, std::move(actuator), spec, camera_id);
}

AutoFocusMetadataNode::AutoFocusMetadataNode(std::string_view name, std::shared_ptr<ActuatorController> actuator,
                                             const Spec& spec, const CameraId& camera_id)
    : Node(name),
      actuator_(std::move(actuator)),
      spec_(spec),
      camera_number_(camera_id.GetVorivuCameraHalIdDeprecated()),
      request_("request",
               MetadataAccessList({tags::kPdDebugRequest, tags::k3aVideoMetadataMode, tags::kSyncedDacSamples}),
               {.skip = spec.batch_size}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = spec.batch_size}),
      shutter_notification_("shutter_notification", {.skip = spec.batch_size}),
      algorithm_("af_algorithm_early_metadata", {.skip = spec.batch_size}),
      lens_movement_("lens_movement_early_metadata", {.skip = spec.batch_size}),
      metering_("af_metering_early_metadata", Newest(spec, spec.sensor_pipeline_delay)),
      dac_samples_("synced_generic_af_actuator_dac_samples", {.skip = spec.batch_size}),
      sw_pdaf_("sw_pdaf", {.skip = spec.batch_size}),
      hw_pdaf_("hw_pdaf",
               {.skip = spec.batch_size, .offset = spec.video_metadata_mode_enabled ? -spec.sensor_pipeline_delay : 0}),
      debug_metadata_("debug_metadata", {.skip = spec.batch_size}),
      debug_ui_("debug_ui", Newest(spec, spec.sensor_pipeline_delay - 1)),
      power_mode_(camera_id, /*throttle=*/nullptr) {
  AddInputGroup(EnabledInputs({{&request_},
                               {&dpm_mode_},
                               {&shutter_notification_},
                               {&lens_movement_},
                               {&metering_},
                               {&algorithm_},
                               {&dac_samples_},
                               {&debug_metadata_},
                               {&debug_ui_},
                               {&sw_pdaf_, spec.enable_sw_pdaf},
                               {&hw_pdaf_, spec.enable_hw_pdaf}}),
                {&response_metadata_});
}

Status AutoFocusMetadataNode::StartImpl() {
  history_ = {};
  power_mode_.Reset();
  return OkStatus();
}

Status AutoFocusMetadataNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return run.Finish();
  const NodePerformanceAnalyzer performance(performance_analyzer(), run.inputs().key, run.frame_number());
  const auto processing_timer = performance.StartScopedTimer("processing_input");
  const AfFrameData* const algorithm = run.Get(algorithm_);
  if (algorithm == nullptr || power_mode_.IsStandby()) return run.Finish();

  const auto response = std::make_shared<CameraMetadataImplementation>();
  AddRequestedData(run, request->request_metadata().get(), *algorithm, *response);
  const auto output_timer = performance.StartScopedTimer("produce_output");
  run.SendToBatch(response_metadata_, std::make_shared<AfFrameData>(Compose(run, *algorithm, response)));
  return run.Finish();
}

// Here and in Compose, a later step overwrites an earlier one.
void AutoFocusMetadataNode::AddRequestedData(const NodeRun& run, const CameraMetadata* settings,
                                             const AfFrameData& algorithm, CameraMetadata& response) const {
  if (algorithm.metadata != nullptr) CopyPublicTags(*algorithm.metadata, response);
  if (spec_.enable_pd_debug_blob && settings != nullptr) AddPdDebugBlob(run, *settings, response);
  if (const ActuatorReadoutPacket* const packet = run.Get(dac_samples_)) {
    if (spec_.enable_lens_performance_analyzer) {
      performance_analyzer().RecordAutoFocusMetaData(camera_number_, run.frame_number(), packet->readout_samples);
    }
    if (settings != nullptr && settings->GetFirst<uint8_t>(tags::kSyncedDacSamples)) AddDacSamples(*packet, response);
  }
}

AfFrameData AutoFocusMetadataNode::Compose(const NodeRun& run, const AfFrameData& algorithm,
                                           const std::shared_ptr<CameraMetadata>& response) {
  AfFrameData data(response);
  if (const AfFrameData* const metering = run.Get(metering_)) {
    CopyTags(kMeteringTags, metering, *response);
    AddMeteringRegion(*metering, *response);
    data.metering_rois = metering->metering_rois;
  }
  if (const AfFrameData* const movement = run.Get(lens_movement_)) {
    CopyTags(kLensMovementTags, movement, *response);
    data.optional_value_1 = movement->optional_value_1;
    data.optional_value_2 = movement->optional_value_2;
    data.face_deblur = movement->face_deblur;
  }
  CopyTags(kDebugTags, run.Get(debug_metadata_), *response);
  CopyTags(kDebugUiTags, run.Get(debug_ui_), *response);
  ReconcileState(run, algorithm, *response);
  return data;
}

void AutoFocusMetadataNode::AddPdDebugBlob(const NodeRun& run, const CameraMetadata& settings,
                                           CameraMetadata& response) const {
  uint32_t tag = kInvalidMetadataTag;
  if (spec_.video_metadata_mode_enabled) {
    const std::optional<int32_t> mode = settings.GetFirst<int32_t>(tags::k3aVideoMetadataMode);
    if (mode == 1 || mode == 2) tag = mode == 1 ? tags::kPdVideoDebugData1 : tags::kPdVideoDebugData2;
  } else if (settings.GetFirst<uint8_t>(tags::kPdDebugRequest).value_or(0) != 0) {
    tag = tags::kPdDebugData;
  }
  if (tag == kInvalidMetadataTag) return;
  for (const PdafStatsPayload* const stats : {run.Get(sw_pdaf_), run.Get(hw_pdaf_)}) {
    if (stats == nullptr || stats->payload == nullptr) continue;
    const auto& [text, words] = std::tie(stats->payload->debug_text, stats->payload->debug_data);
    const auto blob = text.empty() ? std::as_bytes(std::span(words)) : std::as_bytes(std::span(text));
    if (blob.empty()) continue;
    return UpdateMetadataOrDie(tag, std::span(reinterpret_cast<const uint8_t*>(blob.data()), blob.size()), &response);
  }
}

void AutoFocusMetadataNode::AddDacSamples(const ActuatorReadoutPacket& packet, CameraMetadata& response) const {
  const std::vector<ActuatorSample>& samples = packet.readout_samples;
  const size_t step = std::max<size_t>((samples.size() + kMostDacSamples - 1) / kMostDacSamples, 1);
  std::vector<int64_t> times;
  std::vector<int32_t> codes;
  std::vector<float> distances;
  for (size_t k = 0; k < samples.size() / step; ++k) {
    const ActuatorSample& sample = samples[k * step];
    const auto code = static_cast<int32_t>(sample.dac);
    const auto target =
        actuator_->ConvertFocusRequest({.camera_id = camera_number_, .code = code, .unit = kFocusUnitRaw});
    if (!target.ok()) continue;
    times.push_back(GetVsyncAlignedTimestamp(sample));
    codes.push_back(code);
    distances.push_back(target->focus_distance);
  }
  UpdateMetadataOrDie(tags::kDacSampleTimestamps, times, &response);
  UpdateMetadataOrDie(tags::kDacSampleCodes, codes, &response);
  UpdateMetadataOrDie(tags::kDacSampleValues, distances, &response);
  UpdateMetadataOrDie(tags::kSyncedDacSamples, uint8_t{1}, &response);
}

void AutoFocusMetadataNode::ReconcileState(const NodeRun& run, const AfFrameData& algorithm, CameraMetadata& response) {
  for (const TypedInputPort<AfFrameData>* const port : {&lens_movement_, &metering_}) {
    if (const AfFrameData* const later = run.Get(*port)) {
      history_.Record(AfStateEntry::Of(run.GetFrame(*port)->GetAbsoluteFrameNumber(), *later));
    }
  }
  if (const auto state =
          history_.Reconcile(AfStateEntry::Of(run.frame_number(), algorithm), spec_.sensor_pipeline_delay)) {
    UpdateMetadataOrDie(ANDROID_CONTROL_AF_STATE, *state, &response);
  }
}

}  // namespace rezaz
