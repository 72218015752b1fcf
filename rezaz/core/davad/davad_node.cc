#include "rezaz/core/davad/davad_node.h"

#include <utility>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/davad_dump_metadata.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/protos/hyper/lsc_param.pb.h"

namespace rezaz {
namespace {

constexpr int32_t kStatsAge = 2;  // frames, at least
constexpr uint32_t kLscTuningDumpType = 319;
constexpr ChipRevision kFirstChipWithTuningDump{8};

// Payloads are never changed once they are sent.
template <typename T>
std::shared_ptr<T> AsPayload(const std::shared_ptr<const T>& result) {
  return std::const_pointer_cast<T>(result);
}

// The debug record has it in the form that belongs to no chip.
zeruzeve::LscTuning ToCommonTuning(const zeruzeve::brackenfold::LscTuning& tuning) {
  zeruzeve::LscTuning common;
  common.set_enable(tuning.enable());
  *common.mutable_dynamic_param()->mutable_lsc_tables() = tuning.dynamic_param().lsc_tables();
  *common.mutable_dynamic_param()->mutable_davad_dynamic_param() = tuning.dynamic_param().davad_dynamic_param();
  const zeruzeve::brackenfold::LscStaticParam& from = tuning.static_param();
  zeruzeve::LscStaticParam& to = *common.mutable_static_param();
  to.set_enable_davad(from.enable_davad());
  to.set_enable_alsc(from.enable_alsc());
  *to.mutable_davad_static_param() = from.davad_static_param();
  *to.mutable_lsc_af_compensation() = from.lsc_af_compensation();
  *to.mutable_lsc_amberlyn_compensation() = from.lsc_amberlyn_compensation();
  return common;
}

}  // namespace

StatusOr<std::shared_ptr<DavadNode>> DavadNode::Make(std::string_view name, const DeviceContext& device_context,
                                                     const Spec& spec, const CameraId& camera_id) {
  const PerfTrace trace(0, "DavadNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<DavadController>(),
                   "DavadNode failed to get DavadController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "DavadNode failed to get PowerThrottleController");
  return std::make_shared<DavadNode>(name, std::move(controller), std::move(throttle), spec, camera_id);
}

DavadNode::DavadNode(std::string_view name, std::shared_ptr<DavadController> controller,
                     std::shared_ptr<PowerThrottleController> throttle, const Spec& spec, const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, {.should_start_first = true}),
      controller_(std::move(controller)),
      spec_(spec),
      camera_name_(CameraIdToString(camera_id)),
      request_("request",
               MetadataAccessList(absl::flat_hash_set<uint32_t>{
                   rezaz_vendor_tags::kAdaptiveStreamRequest, rezaz_vendor_tags::kToggleZoomRequest,
                   rezaz_vendor_tags::kMulticamState, ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_LOCK,
                   ANDROID_CONTROL_SCENE_MODE, ANDROID_CONTROL_ZOOM_RATIO, ANDROID_SHADING_MODE}),
               {.size = spec.window_size, .skip = spec.window_size}),
      power_mode_("power_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()),
                  {.skip = spec.window_size}),
      lsc_stats_("lsc_stats",
                 {.skip = spec.window_size, .offset = -kStatsAge, .acceptable_slack = WindowParams::kAlwaysReady}),
      tuning_point_set_("tuning_point_set", {.skip = spec.window_size}),
      current_power_mode_(camera_id, std::move(throttle), PowerMode::kNormal) {
  const bool realtime = spec.realtime_priority;
  AddInputGroup(
      EnabledInputs({{&request_}, {&power_mode_}, {&lsc_stats_}, {&tuning_point_set_, spec.use_tuning_point_set}}),
      EnabledOutputs(
          {{&lsc_tuning_}, {&factored_lsc_tuning_}, {&factored_lsc_residual_}, {&dump_data_, spec.enable_dump}}),
      {.thread_config = {.priority = realtime ? Priority::kRealtime : Priority::kHigh},
       .push_mode = realtime ? PushToQueueMode::kWakeThread : PushToQueueMode::kNormal});
}

Status DavadNode::StartImpl() {
  ASSIGN_OR_RETURN(context_, controller_->CreateContext(camera_name_),
                   "DavadNode failed to acquire processing context");
  return OkStatus();
}

Status DavadNode::StopImpl() {
  if (context_ == nullptr) LOG(ERROR) << "Stopping DavadNode with invalid DavadContext.";
  context_.reset();
  current_power_mode_.Reset();
  return OkStatus();
}

Status DavadNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(ProcessRequest(run));
}

Status DavadNode::ProcessRequest(NodeRun& run) {
  DavadControllerOutput output;
  RETURN_IF_ERROR(context_->Process(AssembleInput(run), &output)) << "Error calling process on Davad controller";
  run.SendToBatch(dump_data_, MakeDump(output));
  run.SendToBatch(lsc_tuning_, AsPayload(output.lsc_tuning));
  run.SendToBatch(factored_lsc_tuning_, AsPayload(output.factored_lsc_tuning));
  run.SendToBatch(factored_lsc_residual_, AsPayload(output.factored_lsc_residual));
  return OkStatus();
}

// Drops are normal on every input: before the first statistics, in standby and during a flush.
DavadControllerInput DavadNode::AssembleInput(const NodeRun& run) {
  DavadControllerInput input = {.lsc_stats = run.Get(lsc_stats_),
                                .sensor_crop = sensor_roi_.Get(),
                                .pixel_array_crop = pixel_array_roi_,
                                .keep_input_tuning = spec_.enable_dump,
                                .frame_number = run.frame_number(),
                                .timestamp = Now()};
  if (const TuningPointSet* const points = run.Get(tuning_point_set_)) {
    input.tuning_point = points->GetPrimaryExposure();
  } else if (spec_.use_tuning_point_set) {
    LOG_EVERY_N_SEC(INFO, 1) << "tuning_point payload is missing due to frame drop!";
  }
  current_power_mode_.Update(*run.GetFrame(power_mode_));
  if (const RequestPayload* const request = run.Get(request_)) {
    input.request_settings = request->request_metadata();
    const ThrottleDecision throttle =
        current_power_mode_.Ask(ThrottleFeature::kDavad, input.frame_number, input.request_settings.get());
    input.frame_rate = throttle.frame_rate_limit().value_or(input.frame_rate);
    input.skip_davad = throttle.IsBypass();
  }
  if (input.lsc_stats == nullptr && !input.skip_davad) {
    LOG_EVERY_N_SEC(INFO, 1) << "LscStats payload is missing in frame " << input.frame_number << " due to frame drop!";
  }
  return input;
}

std::shared_ptr<CamDataDump> DavadNode::MakeDump(const DavadControllerOutput& output) const {
  if (!spec_.enable_dump) return nullptr;
  auto record = std::make_shared<DavadControllerInputMetadata>();
  record->sensor_roi = sensor_roi_.Get();
  record->lsc_tuning = output.input_lsc_tuning;
  record->pixel_array_roi = pixel_array_roi_.value_or(RegionOfInterest());
  auto dump = std::make_shared<CamDataDump>();
  dump->tuning_records.push_back({"DavadControllerInput", std::move(record)});

  if (output.lsc_tuning == nullptr || kChipRevision < kFirstChipWithTuningDump) return dump;
  if (const auto* const tuning = IspLscTuningBlock::GetTuningProto(*output.lsc_tuning)) {
    auto holder = std::make_shared<TuningMetadataHolder<zeruzeve::LscTuning>>(kLscTuningDumpType, 0);
    holder->payload = ToCommonTuning(*tuning);
    dump->metadata.push_back(std::move(holder));
  }
  return dump;
}

}  // namespace rezaz
