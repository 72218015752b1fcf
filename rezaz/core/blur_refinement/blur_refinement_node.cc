#include "rezaz/core/blur_refinement/blur_refinement_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/optional_ports.h"

namespace rezaz {

StatusOr<std::shared_ptr<BlurRefinementNode>> BlurRefinementNode::Make(std::string_view name,
                                                                       const BlurRefinementNodeSpec& spec,
                                                                       const DeviceContext& device_context) {
  const PerfTrace trace(0, "BlurRefinementNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<BlurRefinementController>(),
                   "BlurRefinementNode failed to get BlurRefinementController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "BlurRefinementNode failed to get PowerThrottleController");
  return std::make_shared<BlurRefinementNode>(name, spec, std::move(controller), std::move(throttle));
}

BlurRefinementNode::BlurRefinementNode(std::string_view name, const BlurRefinementNodeSpec& spec,
                                       std::shared_ptr<BlurRefinementController> controller,
                                       std::shared_ptr<PowerThrottleController> throttle)
    : Node(name),
      spec_(spec),
      controller_(std::move(controller)),
      power_mode_(spec.camera_id, std::move(throttle)),
      crops_(spec.active_array_size, spec.sensor_mode_crop),
      request_("request", MetadataAccessList({ANDROID_SCALER_CROP_REGION, rezaz_vendor_tags::kMulticamState})),
      foreground_mask_("foreground_mask", FrameTypePattern::ForAnyImage().AddHalImageFormat(HalPixelFormat::Y8)) {
  AddInputGroup(
      EnabledInputs(
          {{&request_}, {&eis_result_}, {&dpm_mode_}, {&foreground_mask_, spec.has_foreground_mask}, {&image_input_}}),
      {&image_output_});
}

Status BlurRefinementNode::StartImpl() {
  ASSIGN_OR_RETURN(context_, controller_->CreateContext({.camera = spec_.camera_id,
                                                         .input_size = spec_.input_image_size,
                                                         .post_crop_margin = spec_.post_crop_margin,
                                                         .max_frame_rate_fps = spec_.max_frame_rate_fps,
                                                         .fg_enable = spec_.has_foreground_mask,
                                                         .use_10bit_pipeline = spec_.use_10bit_pipeline}));
  LOG(INFO) << "Blur Refinement Node: Camera id: " << spec_.camera_id.GetVorivuCameraHalIdDeprecated()
            << ", input image size: " << spec_.input_image_size << ", post crop margin: " << spec_.post_crop_margin
            << ", max frame rate fps: " << spec_.max_frame_rate_fps
            << ", use 10bit pipeline: " << spec_.use_10bit_pipeline;
  return OkStatus();
}

Status BlurRefinementNode::StopImpl() {
  context_.reset();
  power_mode_.Reset();
  crops_ = {spec_.active_array_size, spec_.sensor_mode_crop};
  return OkStatus();
}

Status BlurRefinementNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Process(run));
}

Status BlurRefinementNode::Process(NodeRun& run) {
  const PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const Image* const image = run.Get(image_input_);
  if (mode == PowerMode::kStandby || request == nullptr || image == nullptr) return OkStatus();
  if (!power_mode_.IsBypassed(ThrottleFeature::kBlurRefinement, run.frame_number())) {
    RETURN_IF_ERROR(Refine(run, *request, *image))
        << "Blur refinement producing frame drop due to BlurRefinement controller error";
    performance_analyzer().RecordBlurRefinement(spec_.camera_id.GetVorivuCameraHalIdDeprecated(), /*processed=*/true,
                                                /*option=*/false);
  }
  run.Forward(image_output_, *run.GetFrame(image_input_));
  return OkStatus();
}

Status BlurRefinementNode::Refine(const NodeRun& run, const RequestPayload& request, const Image& image) {
  const CameraMetadata& settings = *request.request_metadata();
  crops_.UpdateImage(&image);
  BlurRefinementContextInput input = {.frame_number = static_cast<uint32_t>(run.frame_number()),
                                      .metadata = &settings,
                                      .image = &image,
                                      .scaler_crop_region = crops_.ClipToPicture(GetRequestedCrop(settings)),
                                      .sensor_crop = crops_.image(),
                                      .foreground_mask = run.Get(foreground_mask_)};
  // Stabilisation has finished the kernels when it has the mesh by which this picture was warped.
  if (const EisResult* const stabilisation = run.Get(eis_result_)) {
    input.deblur_kernel = stabilisation->GetDeblurKernel().value_or(std::vector<float>());
    input.motion_blur_kernel = stabilisation->GetBlurKernel().value_or(std::vector<float>());
  }
  return context_->Process(input);
}

}  // namespace rezaz
