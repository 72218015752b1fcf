/*
 * Measures the focus value of one frame in each batch and sends it to autofocus. Each run goes
 * from ProcessInput to Measure, which gathers the inputs into one struct and passes it to the
 * context. The first run after a start has no measurement: it answers its frames at once and then
 * calls the context merely to warm it up. The context and the primed flag are carried from run to
 * run without a lock, and the loop from swfv_ready back to last_frame_swfv_ready is what puts the
 * runs in order.
 */
#include "rezaz/core/software_focus_value/software_focus_value_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/dpm.h"

namespace rezaz {

StatusOr<std::shared_ptr<SoftwareFocusValueNode>> SoftwareFocusValueNode::Make(std::string_view name,
                                                                               const DeviceContext& device_context,
                                                                               const SoftwareFocusValueNodeSpec& spec,
                                                                               const CameraId& camera_id) {
  const PerfTrace trace(0, "SoftwareFocusValueNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<SoftwareFocusValueController>(),
                   name << " failed to get SoftwareFocusValueController from device_context.");
  // The size is the step of every window below, so zero or less stops the process here.
  CHECK_GT(spec.batch_size, 0);
  return std::make_shared<SoftwareFocusValueNode>(name, std::move(controller), spec, camera_id);
}

// With a batch size of 4 and a delay of 2 the measured frame lies at offset -8: the run for frame
// 12 takes the pyramid and the shutter of frame 4, but the request, config and lens position of
// frame 12. It also waits for the ready signal of frame 8, one batch back.
SoftwareFocusValueNode::SoftwareFocusValueNode(std::string_view name,
                                               std::shared_ptr<SoftwareFocusValueController> controller,
                                               const SoftwareFocusValueNodeSpec& spec, const CameraId& camera_id)
    : Node(name),
      controller_(std::move(controller)),
      camera_id_(camera_id),
      first_of_batch_{.skip = spec.batch_size},
      measured_frame_{.skip = spec.batch_size, .offset = -spec.batch_size * spec.pipeline_delay},
      request_("request", MetadataAccessList(absl::flat_hash_set<uint32_t>()), first_of_batch_),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), first_of_batch_),
      last_frame_swfv_ready_("last_frame_swfv_ready", {.skip = spec.batch_size, .offset = -spec.batch_size}) {
  // The pyramid port joins the group only if there are pyramids, so that the node does not wait
  // for an input that nobody feeds.
  AddInputGroup(EnabledInputs({{&request_},
                               {&dpm_mode_},
                               {&swfv_config_},
                               {&current_actuator_position_},
                               {&last_frame_swfv_ready_},
                               {&shutter_},
                               {&gaussian_pyramid_set_, !spec.gaussian_pyramid_unavailable}}),
                {&swfv_data_, &swfv_ready_}, {.thread_config = {Priority::kHigh}});
}

Status SoftwareFocusValueNode::StartImpl() {
  ASSIGN_OR_RETURN(context_, controller_->AcquireContext(camera_id_),
                   " failed to get context from swfv controller [" << GetInstanceName() << "]");
  return OkStatus();
}

Status SoftwareFocusValueNode::StopImpl() {
  context_.reset();
  // The next start acquires a new context, which has to be warmed up again.
  primed_ = false;
  return OkStatus();
}

Status SoftwareFocusValueNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Measure(run));
}

Status SoftwareFocusValueNode::Measure(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr) return OkStatus();
  SwfvInputData input = {.camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(), .request_id = request->request_id()};
  // The flag is set before the outcome is known, so warming up is tried once for each start. It
  // comes before the standby check and thus happens in standby too.
  if (!std::exchange(primed_, true)) {           // so that the library is ready when the first pyramid comes
    // The index counts from the first frame of the batch: with 4 frames, 3 answers them all.
    run.Drop(swfv_data_, run.batch_size() - 1);  // autofocus need not wait for that
    // This input has neither pyramids nor config, so an error is an expected answer and must not
    // fail the run.
    context_->Process(input).status().IgnoreError();
    return OkStatus();
  }
  input.pyramids = run.GetShared(gaussian_pyramid_set_);
  input.config = run.GetShared(swfv_config_);
  // Without a measurement nothing is sent, and run.Finish closes the run with an OK status.
  if (GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby || input.pyramids == nullptr ||
      input.config == nullptr) {
    return OkStatus();
  }
  // Lens position and exposure start are optional: if one is absent, its field keeps its default
  // and the measurement goes ahead.
  if (const ActuatorTargetPosition* const lens = run.Get(current_actuator_position_))
    input.actuator_position = lens->value;
  if (const ShutterNotification* const shutter = run.Get(shutter_))
    input.start_of_exposure = shutter->GetStartOfExposureTimestamp().value_or(0);
  ASSIGN_OR_RETURN(std::shared_ptr<SwfvData> data, context_->Process(input));
  run.Send(swfv_data_, std::move(data));
  return OkStatus();
}

}  // namespace rezaz
