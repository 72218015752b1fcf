/*
 * Turns each frame's request and power state into an adaptive stream result and a fusion deblur
 * log, and votes on the use of a second camera along the way. A run updates the power mode, votes,
 * then leaves early on standby, when the mode is off or when the second camera cannot help;
 * otherwise the controller's context computes the output. The context lives from start to stop,
 * and the last good output is kept to stand in for a failed frame.
 */
#include "rezaz/core/adaptive_stream/adaptive_stream_node.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {

StatusOr<std::shared_ptr<AdaptiveStreamNode>> AdaptiveStreamNode::Make(std::string_view name,
                                                                       const AdaptiveStreamNodeSpec& spec,
                                                                       const DeviceContext& device_context,
                                                                       std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "AdaptiveStreamNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<AdaptiveStreamController>(),
                   "AdaptiveStreamNode failed to get AdaptiveStreamController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   name << " failed to get PowerThrottleController");
  ASSIGN_OR_RETURN(SecondCameraVoter voter, SecondCameraVoter::Make(name, device_context));
  return std::make_shared<AdaptiveStreamNode>(name, spec, std::move(controller), std::move(throttle), std::move(voter),
                                              std::move(allocator));
}

// Runs must not overlap, since they share the context, the power mode and the last output; hence
// instance_parallelizable is false.
AdaptiveStreamNode::AdaptiveStreamNode(std::string_view name, const AdaptiveStreamNodeSpec& spec,
                                       std::shared_ptr<AdaptiveStreamController> controller,
                                       std::shared_ptr<PowerThrottleController> throttle, SecondCameraVoter voter,
                                       std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      spec_(spec),
      controller_(std::move(controller)),
      voter_(std::move(voter)),
      power_mode_(spec.camera_id, std::move(throttle)) {
  // Only the ports that the enabled sources need are joined to the group, so a run does not wait
  // for one that is switched off.
  AddInputGroup(ports_.GetEnabled(spec.sources), {&result_, &log_});
}

Status AdaptiveStreamNode::StartImpl() {
  // If no context can be made, the start ends here and the voter is not started.
  ASSIGN_OR_RETURN(context_, controller_->CreateContext({NumberOf(spec_.camera_id), spec_.active_array_size}));
  const bool speaks = SecondCameraVoter::Speaks(spec_.camera_id);
  return voter_.Start(controller_->GetAlwaysOnStreamingConfig(),
                      speaks ? std::optional(ActivationCameraRole::kFollower) : std::nullopt);
}

// Leaves context_ empty, so Process may run again only after another start.
Status AdaptiveStreamNode::StopImpl() {
  voter_.Stop();
  context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

Status AdaptiveStreamNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, ports_.request);
  return run.Finish(Process(run));
}

Status AdaptiveStreamNode::Process(NodeRun& run) {
  // Comes before any return so that the power state also follows frames without a request. The
  // frame of dpm_mode is dereferenced unchecked and must be there.
  const PowerMode power_mode = power_mode_.Update(*run.GetFrame(ports_.dpm_mode));
  const uint32_t camera_number = NumberOf(spec_.camera_id);
  const RequestPayload* const request = run.Get(ports_.request);
  AdaptiveStreamOutput output;
  // The context still hears of the frame, marked as dropped. Its output and status are ignored
  // because nothing is published.
  if (request == nullptr) {
    // Companions must not wait for this camera.
    context_
        ->Process(*GetAllocator(),
                  {.camera_number = camera_number, .frame_number = run.frame_number(), .is_frame_dropped = true},
                  &output)
        .IgnoreError();
    return OkStatus();
  }
  const CameraMetadata& settings = *request->request_metadata();
  const StatusOr<MulticamState> state = GetMulticamState(settings);
  // Votes before the standby check, so a camera on standby still has its say.
  if (state.ok()) voter_.Vote(spec_.camera_id, *state, settings, request->request_id());
  if (power_mode == PowerMode::kStandby) return OkStatus();
  const bool is_throttled = power_mode_.IsBypassed(ThrottleFeature::kAdaptiveStream, run.frame_number());
  // Must follow the vote, because it takes back part of what was voted for the same request. The
  // frame is still processed, with is_throttled set.
  if (is_throttled) voter_.WithdrawUltraWide(request->request_id());

  // kOff sends nothing, whereas kDefaultResult sends an empty output and leaves last_output_ as it
  // was.
  switch (GetAdaptiveStreamMode(settings)) {
    case AdaptiveStreamMode::kOff: return OkStatus();
    case AdaptiveStreamMode::kDefaultResult: Publish({}, run); return OkStatus();
    default: break;
  }
  // Without a readable multicam state this check is skipped and the frame is processed.
  if (state.ok() && !voter_.CanHelp(*state)) return OkStatus();

  AdaptiveStreamInput input = ports_.Read(run, spec_.sources, camera_number, spec_.active_array_size, *request);
  input.is_throttled = is_throttled;
  input.analyzer.emplace(performance_analyzer(), run.inputs().key, run.frame_number());
  // A failure leaves last_output_ untouched, so the result of the last success is published again.
  if (context_->Process(*GetAllocator(), input, &output).ok()) last_output_ = output;
  Publish(last_output_, run);
  return OkStatus();
}

// Works on its own copy, so moving the log out does not empty last_output_. The result must be
// built first, while the log is still in `output`.
void AdaptiveStreamNode::Publish(AdaptiveStreamOutput output, NodeRun& run) {
  run.Send(result_, std::make_shared<AdaptiveStreamResult>(output, spec_.attach_log));
  run.Send(log_, FusionDeblurLog{std::move(output.fusion_deblur_log)});
}

}  // namespace rezaz
