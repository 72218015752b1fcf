#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"

#include <algorithm>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

bool IsFront(const CameraId& camera) {
  const CameraPosition position = camera.GetModuleSpec().position;
  return position != CameraPosition::kRear && position != CameraPosition::kRemote;
}

}  // namespace

bool GenericPowerThrottleController::Fires(const ThermalPolicy& policy, const ThrottleQuery& query,
                                           const Session& session) const {
  const bool applies =
      session.max_fps >= policy.fps_threshold || session.has_preview_stream_only || switches_.low_frame_rate;
  return query.thermal_status >=
         (applies ? std::min(policy.status_threshold, policy.severe_status_threshold) : policy.severe_status_threshold);
}

// By the frame rate of the tele camera: it gets only some of the requests. Why it follows does not matter here, unlike
// in RuzPowerThrottleController::IsIdleTeleFollower.
bool GenericPowerThrottleController::IsFusionFollower(const ThrottleQuery& query) {
  const std::optional<MulticamState> state = FindFollowingTeleState(query);
  return state.has_value() && (state->num_followers == 0 || state->fps_decimation_factor != 1);
}

ThrottleDecision GenericPowerThrottleController::Decide(const ThrottleQuery& query, const Session& session) const {
  using enum ThrottleFeature;
  const ThrottleSwitches& on = switches_;
  const bool warm = Fires(config_.features, query, session);
  switch (query.feature) {
    case kNone: return ThrottleDecision::NoOp();
    case kFaceDetection: return DecideFaceDetection(query, session);
    case kGlobalFrameRate: return DecideGlobalFrameRate(query, session);
    case kThreeA: return HalfRateIf(session.video_conferencing_mode || (on.three_a && warm));
    case kAeAwbStats: return BypassIf(on.ae_awb_stats_motion_deblur && IsMotionDeblurFollower(query));
    case kLocalToneMapping:
      if ((on.local_tone_mapping && warm) || (on.local_tone_mapping_motion_deblur && IsMotionDeblurFollower(query))) {
        return ThrottleDecision::Bypass();
      }
      return IsFusionFollower(query) ? ThrottleDecision::FrameRateLimit(kHalfRate) : ThrottleDecision::NoThrottle();
    // While the background is blurred, GetThrottleDecision answers this by itself: no throttling.
    case kTnrDenoise: return BypassIf((on.tnr && warm) || IsTooBrightForTnr(query, session));
    case kTnrStats:
    case kIppGaussianPyramid: return BypassIf(on.tnr && warm);
    case kSegmentation:
    case kMulticlassSegmentation: return BypassIf(on.segmentation && warm);
    case kDavad:
      if (on.davad_motion_deblur && IsMotionDeblurFollower(query)) return ThrottleDecision::Bypass();
      if (on.davad && warm) return ThrottleDecision::FrameRateLimit(kHalfRate);
      return ThrottleDecision::FrameRateLimit(
          on.davad_fusion_follower && IsFusionFollower(query) ? on.davad_fusion_follower_fps : kFullRate);
    case kAdaptiveStream: return BypassIf(on.adaptive_stream && Fires(config_.adaptive_stream, query, session));
    case kFrontEndPowerSaveMode: return BypassIf(on.front_end_power_save_mode && IsMotionDeblurFollower(query));
    case kMurlaneMulticamSync: return BypassIf(Fires(config_.murlane_multicam_sync, query, session));
    case kRectifaceMesh: return BypassIf(Fires(ThermalPolicy(), query, session));
    case kAeStats: return BypassIf(on.ae_stats_fusion_follower && IsFusionFollower(query));
    case kAwbStats: return BypassIf(on.awb_stats_fusion_follower && IsFusionFollower(query));
    case kSlc:
      return on.slc_usage && session.video_conferencing_mode && session.single_small_stream && IsFront(query.camera_id)
                 ? ThrottleDecision::BypassSlc()
                 : ThrottleDecision::NoThrottle();
    case kMulticam:
    case kRemosaic: return BypassIf(query.thermal_status >= PowerMode::kLowPowerExtreme);
    default:  // nodes ask for these on every frame
      LOG_EVERY_N_SEC(INFO, 10) << " Unsupported thermal policy: " << ThrottleFeatureToString(query.feature);
      return ThrottleDecision::NoOp();
  }
}

ThrottleDecision GenericPowerThrottleController::DecideFaceDetection(const ThrottleQuery& query,
                                                                     const Session& session) const {
  const bool enabled = switches_.face_detection;
  if ((switches_.face_detection_motion_deblur && IsMotionDeblurFollower(query)) ||
      (enabled && query.request_metadata != nullptr && IsVideoBokeh(session) &&
       IsRear(query.camera_id, LensType::kWide))) {
    return ThrottleDecision::Bypass();
  }
  return HalfRateIf((enabled && (IsFusionFollower(query) || Fires(config_.features, query, session))) ||
                    session.video_conferencing_mode || SlowsFaceDetection(query, session));
}

ThrottleDecision GenericPowerThrottleController::DecideGlobalFrameRate(const ThrottleQuery& query,
                                                                       const Session& session) const {
  const auto [low, high] = FindRequestedFpsRange(query).value_or(
      std::pair(static_cast<int32_t>(session.min_fps), static_cast<int32_t>(session.max_fps)));
  const ThrottleDecision reduced = ThrottleDecision::FrameRateLimit(kReducedShare * static_cast<float>(high));
  const ThrottleDecision unlimited = ThrottleDecision::FrameRateLimit(session.max_fps);

  const uint8_t capture_state = GetCaptureState(query);
  if (capture_state == kCapturingPhoto && switches_.global_frame_rate) return reduced;
  if (capture_state == kCapturingVideo) return unlimited;

  if (switches_.global_frame_rate && Fires(config_.global_frame_rate, query, session)) {
    if (!session.camera_app_first_party) {
      if (session.video_conferencing_mode) return reduced;
    } else if (std::min(low, high) == 15 && std::max(low, high) == 30) {
      return reduced;
    } else if (session.max_fps == 60 && session.min_fps <= kFullRate) {
      return ThrottleDecision::FrameRateLimit(kFullRate);
    }
  }
  if (const std::optional<MulticamState> state = FindMulticamState(query);
      switches_.global_frame_rate_fusion_zoom && state.has_value() && state->num_active_cameras == 2 &&
      state->zoom_ratio >= config_.fusion_zoom_min && state->zoom_ratio <= config_.fusion_zoom_max) {
    return reduced;
  }
  return switches_.global_frame_rate_video_bokeh && IsVideoBokeh(session) ? reduced : unlimited;
}

}  // namespace rezaz
