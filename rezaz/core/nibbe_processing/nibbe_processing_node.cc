/*
 * Runs each frame of a stream through a context of the nibbe controller, with the result written
 * into the input's own buffer. Make gathers the two controllers, a start creates the context, and
 * a stop drops it along with the held power mode, so a run needs a started node. Process settles a
 * frame in one of three ways: it returns without sending, which makes a drop; it forwards the
 * input frame; or it reopens the image, has it processed and sends it.
 */
#include "rezaz/core/nibbe_processing/nibbe_processing_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/reopened_image.h"

namespace rezaz {
namespace {

MetadataAccessList ReadTags() {
  using namespace rezaz_vendor_tags;
  return MetadataAccessList({kMulticamState, kNibbeValues, kNibbeType});
}

}  // namespace

StatusOr<std::shared_ptr<NibbeProcessingNode>> NibbeProcessingNode::Make(std::string_view name, Size stream_size,
                                                                         const DeviceContext& device_context,
                                                                         const CameraId& camera_id) {
  const PerfTrace trace(0, "NibbeProcessingNode::Make");
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.nibbe, device_context.GetController<NibbeProcessingController>(),
                   "Failed to get nibbe processing controller");
  ASSIGN_OR_RETURN(controllers.power_throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller");
  return std::make_shared<NibbeProcessingNode>(name, stream_size, std::move(controllers), camera_id);
}

// The operation mode is read from its property once, here, so a later change of the property
// reaches only nodes made after it. power_mode_ takes the throttle from controllers_, not from the
// parameter, which has been moved from by then; this needs controllers_ to stay declared before
// power_mode_.
NibbeProcessingNode::NibbeProcessingNode(std::string_view name, Size stream_size, Controllers controllers,
                                         const CameraId& camera_id)
    : Node(name, /*instance_parallelizable=*/false, {.async_start = true}),
      stream_size_(stream_size),
      controllers_(std::move(controllers)),
      camera_id_(camera_id),
      operation_mode_(kNibbeProcessingOperationMode.Get()),
      power_mode_(camera_id, controllers_.power_throttle),
      request_("request", ReadTags()) {
  AddInputGroup({&input_image_, &request_, &dpm_mode_, &conditional_dpm_mode_}, {&output_image_});
}

Status NibbeProcessingNode::StartImpl() {
  LOG(INFO) << "Starting node " << GetInstanceName() << " on camera " << camera_id_.GetVorivuCameraHalIdDeprecated();
  ASSIGN_OR_RETURN(context_, controllers_.nibbe->CreateContext(camera_id_, stream_size_));
  return OkStatus();
}

// With the mode reset, a standby announced before the stop does not carry over into the next
// start.
Status NibbeProcessingNode::StopImpl() {
  context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

Status NibbeProcessingNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Process(run));
}

Status NibbeProcessingNode::Process(NodeRun& run) {
  // Comes before any return, so that a mode announced on a frame without a request or image still
  // holds for later ones. After a kStandby, frames that say kUndefined are dropped too, until
  // another mode is announced.
  const PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const std::shared_ptr<Image> image = run.GetShared(input_image_);
  if (request == nullptr || image == nullptr || mode == PowerMode::kStandby) return OkStatus();
  const bool is_bypassed =
      controllers_.power_throttle
          ->GetThrottleDecision({camera_id_, ThrottleFeature::kBlending,
                                 GetPowerModeFromFrame(*run.GetFrame(conditional_dpm_mode_)), run.frame_number()})
          .IsBypass();
  // Either reason is enough. The input frame itself goes on, and the context never sees it.
  if (is_bypassed || operation_mode_ == 0) {
    run.Forward(output_image_, *run.GetFrame(input_image_));
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const std::shared_ptr<Image> output, ReopenImage(*image));
  const NibbeProcessingInput input = {.request_id = request->request_id(),
                                      .camera_id = camera_id_.GetVorivuCameraHalIdDeprecated(),
                                      .frame_number = run.frame_number(),
                                      .request_metadata = request->request_metadata(),
                                      .image = image,
                                      .operation_mode = operation_mode_};
  // A failure is logged, at most once a second, but not returned: the output is sent all the same,
  // and its fences can carry the error to whoever reads it.
  if (const Status status = context_->Process(input, output); !status.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << *this << " process error on frame " << run.frame_number() << ", status: " << status;
  }
  run.Send(output_image_, output);
  return OkStatus();
}

}  // namespace rezaz
