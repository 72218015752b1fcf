/*
 * Turns one camera's factored shading residual, stabilisation samples and scaled image into
 * residual luma gains, batch by batch, through a controller's context. Make finds the controller;
 * the constructor opens a context on it and wires the ports into one input group. From then on
 * ProcessInput wraps each batch in a NodeRun, and Process gathers the inputs, calls the context
 * and sends what it filled in. The context is made once and serves all runs.
 */
#include "rezaz/core/ois_luma_shading/ois_luma_shading_node.h"

#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/controllers/device_context.h"

namespace rezaz {
namespace {

std::string NameOf(const CameraId& camera) {
  return StrCat("ois_luma_shading", camera.GetVorivuCameraHalIdDeprecated());
}

OisLumaShadingRequirements MakeRequirements(const OisLumaShadingNodeSpec& spec) {
  OisLumaShadingRequirements requirements = spec.requirements;
  // Replaces any name the caller set, so the context goes by the node's own name: a camera id of 3
  // gives "ois_luma_shading3".
  requirements.node_name = NameOf(spec.camera_id);
  return requirements;
}

}  // namespace

StatusOr<std::shared_ptr<OisLumaShadingNode>> OisLumaShadingNode::Make(const OisLumaShadingNodeSpec& spec,
                                                                       const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(const auto controller, device_context.GetController<OisLumaShadingController>(spec.camera_id),
                   "Failed to get ois luma shading controller");
  return std::make_shared<OisLumaShadingNode>(spec, *controller);
}

OisLumaShadingNode::OisLumaShadingNode(const OisLumaShadingNodeSpec& spec, OisLumaShadingController& controller)
    : Node(NameOf(spec.camera_id), /*instance_parallelizable=*/true, {.async_start = true}),
      spec_(spec),
      context_(controller.CreateContext(MakeRequirements(spec))) {
  AddInputGroup({&dpm_mode_, &factored_lsc_residual_, &ois_sample_packet_, &scaled_rgb_image_},
                EnabledOutputs({{&residual_luma_shading_}, {&cam_data_dump_, spec.enable_cam_data_dump}}));
}

std::string OisLumaShadingNode::GetClassName() const {
  return StrCat("OisLumaShading_cam", spec_.camera_id.GetVorivuCameraHalIdDeprecated());
}

Status OisLumaShadingNode::ProcessInput(const InputFrameMap& inputs) {
  // Frame numbers are taken from the power-mode port, though the payload on that port is not read
  // here.
  NodeRun run(*this, inputs, dpm_mode_);
  return run.Finish(Process(run));
}

Status OisLumaShadingNode::Process(NodeRun& run) {
  const OisLumaShadingInput input = {.frame_number = run.frame_number(),
                                     .factored_lsc_residual = run.Get(factored_lsc_residual_),
                                     .ois_samples = run.Get(ois_sample_packet_),
                                     .scaled_rgb_image = run.GetShared(scaled_rgb_image_)};
  // Order matters when several inputs are missing, as only the first hit is logged: without
  // samples and image, the log names the samples.
  const std::pair<bool, std::string_view> missing[] = {
      {input.factored_lsc_residual == nullptr, "missing factored lsc residual"},
      {input.ois_samples == nullptr, "missing ois sample packet"},
      {input.scaled_rgb_image == nullptr, "missing scaled_rgb_image"},
  };
  for (const auto& [is_missing, reason] : missing) {
    if (!is_missing) continue;
    LOG_EVERY_N_SEC(INFO, 1) << "[" << spec_.camera_id.GetVorivuCameraHalIdDeprecated() << "][OisLSC][Frame"
                             << run.frame_number() << "] " << reason;
    // A batch that lacks an input is no error; it just gets no result.
    return OkStatus();
  }
  OisLumaShadingOutput output;
  if (spec_.enable_cam_data_dump) output.dump = std::make_shared<CamDataDump>();
  // Both sends come after this call, so a batch on which the controller fails sends neither
  // output.
  RETURN_IF_ERROR(context_->Process(input, output));
  run.Send(cam_data_dump_, std::move(output.dump));
  run.Send(residual_luma_shading_, std::move(output.residual_luma_shading));
  return OkStatus();
}

}  // namespace rezaz
