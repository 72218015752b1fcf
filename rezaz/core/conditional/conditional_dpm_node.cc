/*
 * Rewrites the graph's power mode for one branch, frame by frame. A batch brings power mode
 * frames, requests and, if enabled, one blending signal; the frames whose request needs the branch
 * get the last defined mode, and the rest get kStandby. That mode is remembered across batches
 * until the node stops, so it has to be updated before a frame is decided.
 */
#include "rezaz/core/conditional/conditional_dpm_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

StatusOr<std::shared_ptr<ConditionalDpmNode>> ConditionalDpmNode::Make(std::string_view name,
                                                                       RequestCondition condition, const Spec& spec) {
  const PerfTrace trace(0, "ConditionalDpmNode::Make");
  CHECK(condition != nullptr);
  return std::make_shared<ConditionalDpmNode>(name, std::move(condition), spec);
}

ConditionalDpmNode::ConditionalDpmNode(std::string_view name, RequestCondition condition, const Spec& spec)
    : Node(name),
      spec_(spec),
      condition_(std::move(condition)),
      request_("request", MetadataAccessList(), {.size = spec.window_size, .skip = spec.window_size},
               /*skips_request_reprocessing=*/true),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), request_.window_params()),
      blending_condition_("blending_condition", request_.window_params()),
      dpm_mode_output_("dpm_mode", dpm_mode_.frame_type_pattern(), dpm_mode_) {
  // The blending port joins the group only when it is enabled, so that without it no batch depends
  // on a signal that nobody sends.
  AddInputGroup(EnabledInputs({{&request_}, {&dpm_mode_}, {&blending_condition_, spec.blending_condition_enabled}}),
                {&dpm_mode_output_});
}

InputProxy ConditionalDpmNode::GetBlendingConditionInputPort() {
  CHECK(spec_.blending_condition_enabled);
  return {this, &blending_condition_};
}

Status ConditionalDpmNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  // Null both when the input is disabled and when the signal was dropped; in either case the
  // request alone decides.
  const BlendingSignal* const blending = run.Get(blending_condition_);
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const Frame& dpm_frame = *run.GetFrame(dpm_mode_, index);
    const int64_t number = run.frame_number(index);
    // kUndefined announces nothing and must not overwrite the remembered mode. A change is kept
    // even if this frame doesn't need the branch: kNormal beside an unwanted request sends
    // kStandby now, and kNormal for the next wanted one.
    if (const PowerMode mode = GetPowerModeFromFrame(dpm_frame);
        mode != PowerMode::kUndefined && mode != last_power_mode_) {
      last_power_mode_ = mode;
      LOG(INFO) << GetInstanceName() << " turn to dpm mode: " << PowerModeToString(mode)
                << ", framte number: " << number;
    }

    const RequestPayload* const request = run.Get(request_, index);
    // A dropped request never needs the branch. When should_blend is false, only ignores_blending
    // can still keep it on.
    const bool needed = request != nullptr && condition_(*request) &&
                        (blending == nullptr || blending->should_blend ||
                         (spec_.ignores_blending != nullptr && spec_.ignores_blending(*request)));
    std::shared_ptr<Frame> frame =
        std::make_shared<DpmFrame>(dpm_mode_output_.GetTimeDomain(), number,
                                   needed ? last_power_mode_ : PowerMode::kStandby, GetPowerModeUpdateInfo(dpm_frame));
    // A dropped request has no state to hand on, so its frame goes out without one.
    if (const auto state = ExtractMulticamStateFromRequestFrame(*run.GetFrame(request_, index)); state.ok()) {
      frame = frame->CloneWithMulticamState(*state, std::nullopt, std::nullopt, /*flag=*/false);
    }
    dpm_mode_output_.Send(frame);
  }
  return run.Finish();
}

Status ConditionalDpmNode::StopImpl() {
  // Otherwise the first wanted frames after a restart could carry the mode of the previous run.
  last_power_mode_ = PowerMode::kUndefined;
  return OkStatus();
}

}  // namespace rezaz
