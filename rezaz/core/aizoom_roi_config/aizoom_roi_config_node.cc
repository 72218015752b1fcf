#include "rezaz/core/aizoom_roi_config/aizoom_roi_config_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr float kLeastZoom = 15;  // the tracker is of use from here on

}  // namespace

StatusOr<std::shared_ptr<AiZoomRoiConfigNode>> AiZoomRoiConfigNode::Make(std::string_view name,
                                                                         const DeviceContext& device_context,
                                                                         const AiZoomRoiConfigNodeSpec& spec,
                                                                         const CameraId& camera_id) {
  const PerfTrace trace(0, "AiZoomRoiConfigNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<AiZoomController>(),
                   name << " failed to get AiZoomController from device_context.");
  return std::make_shared<AiZoomRoiConfigNode>(name, std::move(controller), spec, camera_id);
}

AiZoomRoiConfigNode::AiZoomRoiConfigNode(std::string_view name, std::shared_ptr<AiZoomController> controller,
                                         const AiZoomRoiConfigNodeSpec& spec, const CameraId& camera_id)
    : Node(name),
      camera_id_(camera_id),
      controller_(std::move(controller)),
      request_("request",
               MetadataAccessList({tags::kMulticamState, tags::kAfRoiTrackingRequest, tags::kAeRoiTrackingRequest,
                                   ANDROID_CONTROL_AF_REGIONS}),
               {.skip = spec.batch_size}),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = spec.batch_size}),
      face_detect_data_("face_detect_data", {.skip = spec.batch_size, .offset = spec.batch_size - 1}),
      saliency_data_("saliency_data", face_detect_data_.window_params()),
      aizoom_tracking_data_("aizoom_roi_tracking_data",
                            {.size = spec.batch_size, .skip = spec.batch_size, .offset = -spec.batch_size}),
      zir_tracking_data_("zir_roi_tracking_data", {.size = spec.batch_size, .skip = spec.batch_size}) {
  AddInputGroup(EnabledInputs({{&request_},
                               {&dpm_mode_},
                               {&face_detect_data_, spec.use_face_detect_data},
                               {&saliency_data_, spec.use_saliency_data},
                               {&aizoom_tracking_data_},
                               {&zir_tracking_data_}}),
                {&roi_tracking_config_});
}

Status AiZoomRoiConfigNode::StartImpl() {
  CHECK(active_array_size_.HasValue()) << *this << " missing the size of the active array.";
  ASSIGN_OR_RETURN(context_, controller_->CreateContext({camera_id_, active_array_size_.Get()}),
                   " failed to get context from AiZoom context [" << GetInstanceName() << "]");
  return OkStatus();
}

Status AiZoomRoiConfigNode::StopImpl() {
  context_.reset();
  return OkStatus();
}

Status AiZoomRoiConfigNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  return run.Finish(Configure(run));
}

// What the application has touched goes before what the zoom has chosen.
std::shared_ptr<AiZoomRoiConfigNode::TrackingData> AiZoomRoiConfigNode::FindTrackedRegions(const NodeRun& run) const {
  const std::shared_ptr<TrackingData> touched = run.GetShared(zir_tracking_data_);
  return touched != nullptr && !touched->payload->empty() ? touched : run.GetShared(aizoom_tracking_data_);
}

Status AiZoomRoiConfigNode::Configure(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr || request->request_metadata() == nullptr) return OkStatus();
  if (GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) return OkStatus();
  std::shared_ptr<RoiTrackingConfig> config;
  RETURN_IF_ERROR(context_->ProcessFrame({.request_id = request->request_id(),
                                          .frame_number = run.frame_number(),
                                          .request_metadata = request->request_metadata(),
                                          .faces = run.GetShared(face_detect_data_),
                                          .saliency = run.GetShared(saliency_data_),
                                          .roi_tracking_outputs = FindTrackedRegions(run)},
                                         config));
  const StatusOr<MulticamState> state = GetMulticamState(*request->request_metadata());
  const float zoom_ratio = state.ok() ? state->zoom_ratio : 1;
  if (config == nullptr || zoom_ratio < kLeastZoom) return OkStatus();
  run.Send(roi_tracking_config_, RoiTrackingConfigList{std::move(config)});
  return OkStatus();
}

}  // namespace rezaz
