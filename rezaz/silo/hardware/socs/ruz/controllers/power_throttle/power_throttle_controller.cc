/*
 * Answers, feature by feature, whether work is skipped, slowed or left alone. Decide first turns
 * the reported heat into a status, which goes back to normal for spared sessions, and its heat
 * rules read that status; rules on followers and motion deblur read the query instead. The global
 * frame rate is handed to DecideGlobalFrameRate, which goes by the heat as reported, so a spared
 * session can still be capped there.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/power_throttle/power_throttle_controller.h"

namespace rezaz {
namespace {

// Closed at both ends. kStandby lies above kLowPowerExtreme, so it is not low power here although
// it passes the one-sided test for `warm` in Decide.
bool IsLowPower(PowerMode mode) { return mode >= PowerMode::kLowPowerLight && mode <= PowerMode::kLowPowerExtreme; }

}  // namespace

// By the reason for which the first follower runs: anything but a transition alone. Its frame rate does not matter
// here, unlike in GenericPowerThrottleController::IsFusionFollower.
bool RuzPowerThrottleController::IsIdleTeleFollower(const ThrottleQuery& query) {
  // Compared with the whole value, not as a bit: reasons of 1 give false, while 3 or 0 give true.
  // The count is tested first, so followers[0] is not read when there are none.
  constexpr uint32_t kActivated = 1;
  const std::optional<MulticamState> state = FindFollowingTeleState(query);
  return state.has_value() && (state->num_followers == 0 || state->followers[0].reasons != kActivated);
}

ThrottleDecision RuzPowerThrottleController::Decide(const ThrottleQuery& query, const Session& session) const {
  using enum ThrottleFeature;
  const ThrottleSwitches& on = switches_;
  // A session with min_fps 15 keeps kNormal even at kLowPowerExtreme, whereas one fixed at 60
  // feels the heat. The low_frame_rate switch or a preview-only session lifts the sparing.
  const bool spared = IsLowPower(query.thermal_status) && session.min_fps <= kFullRate && !on.low_frame_rate &&
                      !session.has_preview_stream_only;
  const PowerMode status = spared ? PowerMode::kNormal : query.thermal_status;
  const bool warm = status >= PowerMode::kLowPowerUltra;
  switch (query.feature) {
    case kFaceDetection:
      // Bypass is tested before the half rate, so a follower or bokeh session that matches both
      // skips detection altogether.
      if ((on.face_detection_motion_deblur && IsMotionDeblurFollower(query)) ||
          (on.face_detection && query.request_metadata != nullptr && session.continuous_bokeh &&
           IsRear(query.camera_id, LensType::kWide))) {
        return ThrottleDecision::Bypass();
      }
      return HalfRateIf((on.face_detection && (warm || IsIdleTeleFollower(query))) ||
                        SlowsFaceDetection(query, session));
    case kGlobalFrameRate: return DecideGlobalFrameRate(query, session);
    case kThreeA: return HalfRateIf(on.three_a && warm);
    case kAeAwbStats: return BypassIf(on.ae_awb_stats_motion_deblur && IsMotionDeblurFollower(query));
    case kLocalToneMapping:
      if ((on.local_tone_mapping && warm) || (on.local_tone_mapping_motion_deblur && IsMotionDeblurFollower(query))) {
        return ThrottleDecision::Bypass();
      }
      return on.local_tone_mapping && IsIdleTeleFollower(query) ? ThrottleDecision::FrameRateLimit(kHalfRate)
                                                                : ThrottleDecision::NoThrottle();
    // While the background is blurred, GetThrottleDecision answers this by itself: no throttling.
    case kTnrDenoise: return BypassIf((on.tnr && warm) || IsTooBrightForTnr(query, session));
    case kTnrStats:
    case kIppGaussianPyramid: return BypassIf(on.tnr && warm);
    case kSegmentation: return BypassIf(on.segmentation && warm);
    case kDavad:
      // The first match wins: bypass, then half rate by heat, then the follower's own rate.
      // Without a match the answer is still a limit, kFullRate, and not NoThrottle.
      if (on.davad_motion_deblur && IsMotionDeblurFollower(query)) return ThrottleDecision::Bypass();
      if (on.davad && warm) return ThrottleDecision::FrameRateLimit(kHalfRate);
      return ThrottleDecision::FrameRateLimit(
          on.davad_fusion_follower && IsIdleTeleFollower(query) ? on.davad_fusion_follower_fps : kFullRate);
    case kAdaptiveStream: return BypassIf(on.adaptive_stream && IsLowPower(status));
    case kFrontEndPowerSaveMode: return BypassIf(on.front_end_power_save_mode && IsMotionDeblurFollower(query));
    case kMurlaneMulticamSync: return BypassIf(IsLowPower(status));
    default: return ThrottleDecision::NoThrottle();
  }
}

ThrottleDecision RuzPowerThrottleController::DecideGlobalFrameRate(const ThrottleQuery& query,
                                                                   const Session& session) const {
  constexpr float kReducedRate = kReducedShare * kFullRate;
  float limit = session.max_fps;
  // A photo capture is capped without regard to heat or app, and takes precedence over the heat
  // rule. A requested upper bound of 60 gives 0.8 * 60 = 48; with no requested range the cap is
  // 0.8 * 30 = 24.
  if (switches_.global_frame_rate && GetCaptureState(query) == kCapturingPhoto) {
    const auto range = FindRequestedFpsRange(query);
    limit = range.has_value() ? kReducedShare * static_cast<float>(range->second) : kReducedRate;
  } else if (switches_.global_frame_rate && IsLowPower(query.thermal_status) && session.camera_app_first_party) {
    if (session.IsPhotoRange()) limit = kReducedRate;
    // Comes second so that it overrides the photo cap. A range of 30 to 60 falls to 30, but 60 to
    // 60 keeps its 60 because its minimum does not allow less.
    if (session.max_fps == 60 && session.min_fps <= kFullRate) limit = kFullRate;
  }
  return ThrottleDecision::FrameRateLimit(limit);
}

}  // namespace rezaz
