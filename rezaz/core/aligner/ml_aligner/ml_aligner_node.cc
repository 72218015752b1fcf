#include "rezaz/core/aligner/ml_aligner/ml_aligner_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/tnr/tnr_node_utils.h"

namespace rezaz {

StatusOr<std::shared_ptr<MlAlignerNode>> MlAlignerNode::Make(std::string_view name, const DeviceContext& device_context,
                                                             const Settings& settings, const CameraId& camera,
                                                             std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "MlAlignerNode::Make");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller, unable to make MlAlignerNode");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<MlAlignerController>(),
                   "Failed to get ml aligner controller, unable to make MlAlignerNode");
  return std::make_shared<MlAlignerNode>(name, std::move(controller), std::move(throttle), settings, camera,
                                         std::move(allocator));
}

MlAlignerNode::MlAlignerNode(std::string_view name, std::shared_ptr<MlAlignerController> controller,
                             std::shared_ptr<PowerThrottleController> throttle, const Settings& settings,
                             const CameraId& camera, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      settings_(settings),
      controller_(std::move(controller)),
      power_mode_(camera, std::move(throttle), std::string(name)) {
  CHECK(GetAllocator() != nullptr);
  AddInputGroup(
      EnabledInputs({{&gaussian_pyramid_set_}, {&dpm_mode_}, {&request_}, {&tuning_point_set_, settings.use_tuning}}),
      EnabledOutputs({{&align_map_}, {&dump_data_, settings.dump_options.any()}}));
}

Status MlAlignerNode::StartImpl() {
  if (!tnr_input_image_size_.HasValue()) return FailedPreconditionError("tnr_input_image_size is unset.");
  if (!gp_input_size_.HasValue()) return FailedPreconditionError("gp_input_size is unset.");
  ASSIGN_OR_RETURN(context_, controller_->AcquireContext(GetAllocator()));
  LOG(INFO) << *this << " acquired Context with gp input image size: " << gp_input_size_.Get()
            << ", tnr required image size: " << tnr_input_image_size_.Get()
            << ", tuning enabled: " << settings_.use_tuning;
  return OkStatus();
}

Status MlAlignerNode::StopImpl() {
  context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

Status MlAlignerNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, dpm_mode_);
  const PowerMode previous = power_mode_.Update(*run.GetFrame(dpm_mode_));
  if (flushed_.exchange(false) || previous != power_mode_.mode()) context_->Flush();
  return run.Finish(power_mode_.mode() == PowerMode::kStandby ? OkStatus() : Align(run));
}

Status MlAlignerNode::Align(NodeRun& run) {
  const GaussianPyramidSet* const pyramids = run.Get(gaussian_pyramid_set_);
  const RequestPayload* const request = run.Get(request_);
  if (pyramids == nullptr || pyramids->GetPrimaryExposure() == nullptr || request == nullptr) return OkStatus();
  MlAlignerInput input = {.frame_number = run.frame_number(),
                          .request_frame_number = request->request_id(),
                          .gp_input_size = gp_input_size_.Get(),
                          .dump_options = settings_.dump_options,
                          .gaussian_pyramid = pyramids->GetPrimaryExposure()};
  if (settings_.use_tuning) {
    if (const TuningPointSet* const points = run.Get(tuning_point_set_)) {
      input.tuning_point = points->GetPrimaryExposure();
    } else {
      LOG_EVERY_N_SEC(INFO, 5) << "Tuning is empty, run ML Aligner with cached tuning.";
    }
  }
  MlAlignerOutput output;
  ASSIGN_OR_RETURN(output.alignment_map,
                   AllocateAlignmentMap(*GetAllocator(), tnr_input_image_size_.Get(),
                                        {"MlAlignerNode::ProcessInput", run.frame_number()}),
                   "Failed to make alignment map output");
  if (settings_.dump_options.any()) output.dump_data = std::make_shared<CamDataDump>();
  const Status status = context_->Process(input, output);
  output.alignment_map->Signal(status);
  RETURN_IF_ERROR(status) << "Error happens when processing ml aligner";
  run.Send(align_map_, output.alignment_map);
  if (output.dump_data != nullptr && !output.dump_data->IsEmpty()) run.Send(dump_data_, output.dump_data);
  return OkStatus();
}

}  // namespace rezaz
