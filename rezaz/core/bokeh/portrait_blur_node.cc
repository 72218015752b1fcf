#include "rezaz/core/bokeh/portrait_blur_node.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

// The wide leads between this zoom and the device's limit for it, and the tele from its own limit on.
constexpr float kWideLeadZoom = 1;
constexpr float kTeleLeadZoom = 10;

Status VoteForLeads(const PortraitBlurVoteSettings& settings, const ModelSpecificDataController& model_data,
                    MulticamController& multicam) {
  constexpr auto kClient = ActivationVoteClientId::kPortraitBlur;
  const auto vote = [&](const ModuleSpec& module, float zoom, float other_zoom) -> Status {
    ASSIGN_OR_RETURN(const CameraId camera, model_data.GetCameraIdFromModuleSpec(module));
    const std::pair<float, float> range = std::minmax({zoom, other_zoom});
    return multicam.SetActivationVote({.camera_id = NumberOf(camera),
                                       .client_id = kClient,
                                       .role = ActivationCameraRole::kLead,
                                       .zoom_range = range,
                                       .fps_decimation_factor = 1});
  };
  multicam.RemoveClientVotes(kClient);
  RETURN_IF_ERROR(vote(kWideModule, settings.wide_vote_ratio, kWideLeadZoom)) << "fail to send wide activation vote";
  if (!settings.enable_tele_vote) return OkStatus();
  RETURN_IF_ERROR(vote(kTeleModule, settings.tele_vote_ratio, kTeleLeadZoom))
      << "fail to send tele lead activation vote";
  return OkStatus();
}

}  // namespace

StatusOr<std::shared_ptr<PortraitBlurNode>> PortraitBlurNode::Make(std::string_view name,
                                                                   const DeviceContext& device_context,
                                                                   const PortraitBlurNodeSpec& spec,
                                                                   std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "PortraitBlurNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<PortraitBlurController>(),
                   "Failed to get PortraitBlurController");
  if (GetCameraFov(spec.camera_id) == CameraFov::kWide) {
    ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>(),
                     name << " failed to get ModelSpecificDataController");
    ASSIGN_OR_RETURN(const auto multicam, device_context.GetController<MulticamController>(),
                     name << " failed to get MulticamController");
    RETURN_IF_ERROR(VoteForLeads(controller->GetActivationVoteSettings(), *model_data, *multicam));
  }
  return std::make_shared<PortraitBlurNode>(name, std::move(controller), spec, std::move(allocator));
}

PortraitBlurNode::PortraitBlurNode(std::string_view name, std::shared_ptr<PortraitBlurController> controller,
                                   const PortraitBlurNodeSpec& spec, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      spec_(spec),
      controller_(std::move(controller)),
      power_mode_(spec.camera_id, /*throttle=*/nullptr),
      request_("request", MetadataAccessList({rezaz_vendor_tags::kMulticamState})) {
  AddNamedInputGroup(kProcessGroup,
                     EnabledInputs({{&request_},
                                    {&dpm_mode_},
                                    {&shutter_notification_},
                                    {&pd_raw_buf_, spec.has_dual_pd_input},
                                    {&face_detection_, spec.has_face_detection_input},
                                    {&yuv_image_input_},
                                    {&af_data_, spec.has_af_input}}),
                     {&yuv_image_});
}

Status PortraitBlurNode::StartImpl() {
  crops_ = CameraCrops(spec_.camera.active_array_size, spec_.sensor_mode_crop);
  ASSIGN_OR_RETURN(context_, controller_->CreateContext(spec_.camera));
  return OkStatus();
}

Status PortraitBlurNode::StopImpl() {
  context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

Status PortraitBlurNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Blur(run));
}

Status PortraitBlurNode::Blur(NodeRun& run) {
  const PowerMode power_mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  const RequestPayload* const request = run.Get(request_);
  const std::shared_ptr<Image> image = run.GetShared(yuv_image_input_);
  if (power_mode == PowerMode::kStandby || request == nullptr || image == nullptr) return OkStatus();
  const StatusOr<MulticamState> state = GetMulticamState(*request->request_metadata());
  if (state.ok() && state->current_camera_id != state->lead_camera_id) return OkStatus();  // nobody sees its pictures
  if (spec_.is_bypassed) {
    run.Send(yuv_image_, image);
    return OkStatus();
  }

  crops_.UpdateImage(image.get());
  BokehContextInput input = {.frame_number = static_cast<uint32_t>(run.frame_number()),
                             .main = {.image = image.get(), .sensor_crop = crops_.image()},
                             .phase_detection = run.Get(pd_raw_buf_)};
  if (spec_.has_dual_pd_input && input.phase_detection == nullptr) return OkStatus();
  if (const ShutterNotification* const shutter = run.Get(shutter_notification_)) {
    if (const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp(); start.ok()) {
      input.start_of_exposure = *start;
    }
  }
  if (const AfFrameData* const focus = run.Get(af_data_)) input.main.focus = ReadBokehFocus(*focus);
  const std::shared_ptr<rezaz_api::FaceDetectData> faces = run.GetShared(face_detection_);
  if (faces != nullptr) input.faces = faces->face_data();
  ASSIGN_OR_RETURN(std::shared_ptr<Image> blurred, BlurBackground(*context_, input, *GetAllocator()));
  run.Send(yuv_image_, std::move(blurred));
  return OkStatus();
}

}  // namespace rezaz
