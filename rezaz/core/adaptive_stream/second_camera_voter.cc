#include "rezaz/core/adaptive_stream/second_camera_voter.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/selection/selection_records.h"

namespace rezaz {
namespace {

using ZoomRatios = rezaz_api::Range<float>;

constexpr Property<int32_t> kForcedCamera{"vendor.camera.debug.adaptive_stream_node_activate_cam_id", -1,
                                          "a camera that streams beside the lead in every adaptive-stream session"};
constexpr Property<int32_t> kForcedFps{
    "vendor.camera.debug.adaptive_stream_node_activate_cam_fps", 30,
    "the camera of adaptive_stream_node_activate_cam_id gets one request of so many, 1 or 2; as the lead, every one"};

constexpr ZoomRatios kUltraWideHelps = {1, 2};

bool IsBelow(const ZoomRatios& range, float ratio) { return range.min <= ratio && ratio < range.max; }
bool Includes(const ZoomRatios& range, float ratio) { return range.min <= ratio && ratio <= range.max; }

}  // namespace

StatusOr<SecondCameraVoter> SecondCameraVoter::Make(std::string_view node_name, const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(auto multicam, device_context.GetController<MulticamController>(),
                   node_name << " failed to get MulticamController");
  ASSIGN_OR_RETURN(auto model_data, device_context.GetController<ModelSpecificDataController>(),
                   node_name << " failed to get ModelSpecificDataController");
  return SecondCameraVoter(node_name, std::move(multicam), std::move(model_data));
}

SecondCameraVoter::SecondCameraVoter(std::string_view node_name, std::shared_ptr<MulticamController> multicam,
                                     std::shared_ptr<ModelSpecificDataController> model_data)
    : node_name_(node_name), multicam_(std::move(multicam)), model_data_(std::move(model_data)) {}

bool SecondCameraVoter::Speaks(const CameraId& camera) {
  const ModuleSpec& module = camera.GetModuleSpec();
  return module.position == CameraPosition::kRear && module.lens_type == LensType::kNormal;
}

Status SecondCameraVoter::Start(const StatusOr<AlwaysOnStreamingConfig>& config,
                                std::optional<ActivationCameraRole> forced_role) {
  if (config.ok()) {
    config_ = *config;
    ASSIGN_OR_RETURN(const CameraId ultrawide,
                     model_data_->GetCameraIdFromModuleSpec({CameraPosition::kRear, LensType::kWide}));
    ultrawide_ = NumberOf(ultrawide);
    const StatusOr<CameraId> tele = model_data_->GetCameraIdFromModuleSpec({CameraPosition::kRear, LensType::kTele});
    if (tele.ok()) tele_ = NumberOf(*tele);
  }
  const int32_t forced = kForcedCamera.Get();
  forced_.reset();
  if (forced == -1) return OkStatus();
  forced_ = forced;
  if (!forced_role) return OkStatus();
  const int32_t fps = kForcedFps.Get();
  LOG(INFO) << node_name_ << ": activate camera " << forced << ", fps = " << fps;
  const Status status = multicam_->SetActivationVote(
      {.camera_id = static_cast<uint32_t>(forced),
       .client_id = ActivationVoteClientId::kAdaptiveStream,
       .role = *forced_role,
       .fps_decimation_factor = *forced_role == ActivationCameraRole::kLead ? 1 : LimitFollowerDecimation(fps)});
  if (!status.ok()) LOG(ERROR) << node_name_ << " ignores " << kForcedCamera.name << ": " << status;
  return OkStatus();
}

void SecondCameraVoter::Stop() { multicam_->RemoveClientVotes(ActivationVoteClientId::kAdaptiveStream); }

void SecondCameraVoter::Send(const ActivationVote& vote) {
  if (vote.camera_id == forced_) return;
  if (const Status status = multicam_->SetActivationVote(vote); !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << node_name_ << " OverwriteCameraFPS failed. FN: " << vote.framework_request_id
                                << " status: " << status;
  }
}

void SecondCameraVoter::Vote(const CameraId& camera, const MulticamState& state, const CameraMetadata& request,
                             uint32_t request_id) {
  if (!Speaks(camera)) return;
  const bool keeps_ultrawide = config_.uw_always_on_streaming;
  const std::optional<uint32_t>& target = keeps_ultrawide ? ultrawide_ : tele_;
  if (!target || (!keeps_ultrawide && !config_.tele_always_on_streaming)) return;

  const ZoomRatios& fusion = config_.fusion_zoom_range;
  bool is_wanted = IsBelow(keeps_ultrawide ? config_.uw_zoom_range : fusion, state.zoom_ratio);
  if (!keeps_ultrawide) {
    // A zoom that has been announced may run past the tele.
    const ToggleZoomRequest zoom = GetToggleZoomRequest(request);
    is_wanted &= zoom.enable != 1 || Includes(fusion, zoom.target_zoom_ratio);
  }
  Send({.camera_id = *target,
        .client_id = ActivationVoteClientId::kAdaptiveStream,
        .framework_request_id = request_id,
        .invalidate = !is_wanted,
        .role = ActivationCameraRole::kFollower,
        .zoom_range = {{fusion.min, fusion.max}},
        .fps_decimation_factor = 1});
}

void SecondCameraVoter::WithdrawUltraWide(uint32_t request_id) {
  if (!ultrawide_) return;
  Send({.camera_id = *ultrawide_,
        .client_id = ActivationVoteClientId::kAdaptiveStream,
        .framework_request_id = request_id,
        .invalidate = true,
        .role = ActivationCameraRole::kFollower,
        .fps_decimation_factor = 1});
}

bool SecondCameraVoter::CanHelp(const MulticamState& state) const {
  return state.lead_camera_fov == static_cast<int32_t>(CameraFov::kWide) &&
         (Includes(kUltraWideHelps, state.zoom_ratio) || Includes(config_.fusion_zoom_range, state.zoom_ratio));
}

}  // namespace rezaz
