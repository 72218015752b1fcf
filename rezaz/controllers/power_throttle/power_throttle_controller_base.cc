/*
 * Holds the state and the shared conditions around the rules of a derived controller. UpdateConfig
 * condenses a session's parameters into a few flags and stores them by camera; GetThrottleDecision
 * copies that session, lets Decide choose and logs the result if it differs from the last one. The
 * static helpers read the camera and the request, and answer with false, zero or nothing when the
 * data is absent. The mutex guards only the stored sessions and decisions.
 */
#include "rezaz/controllers/power_throttle/power_throttle_controller_base.h"

#include <algorithm>
#include <span>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"

namespace rezaz {

void PowerThrottleControllerBase::UpdateConfig(const CameraId& camera, const PowerThrottleStreamConfig& config,
                                               const CameraMetadata* session_parameters) {
  // Copies the stream configuration into the base part; the flags stay false if there are no
  // session parameters.
  Session session{config};
  if (session_parameters != nullptr) {
    // A missing tag gives an empty optional, which equals no mode, so the flag becomes false.
    session.portrait_mode =
        session_parameters->GetFirst<uint8_t>(ANDROID_CONTROL_SCENE_MODE) == ANDROID_CONTROL_SCENE_MODE_PORTRAIT;
    session.continuous_bokeh = session_parameters->GetFirst<uint8_t>(ANDROID_CONTROL_EXTENDED_SCENE_MODE) ==
                               ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_CONTINUOUS;
    session.camera_app_first_party = IsFirstPartyApp(GetAppInfo(session_parameters));
    // Either of two ways: continuous bokeh in a first-party app, or portrait mode together with a
    // first-party extended scene mode.
    session.blurs_background = (session.camera_app_first_party && session.continuous_bokeh) ||
                               (session.portrait_mode && IsFirstPartyVendorExtendedSceneMode(session_parameters));
    LOG(INFO) << "Video Conferencing Mode: " << session.video_conferencing_mode;
  }
  LOG(INFO) << "camera thermal: updated config max fps: " << session.max_fps << " min fps: " << session.min_fps
            << " portrait mode? " << session.portrait_mode << " video bokeh mode? " << session.continuous_bokeh
            << " camera app 1p? " << session.camera_app_first_party << " has preview stream only? "
            << session.has_preview_stream_only;
  // Taken only now, so that reading metadata and logging do not hold up cameras that ask for
  // decisions.
  MutexLock lock(mutex_);
  sessions_.insert_or_assign(camera, session);
  latest_session_ = session;
  // Makes the next decisions count as new, for all cameras and not just this one.
  last_decisions_.clear();
}

AppConfigHints PowerThrottleControllerBase::GetExternalAppHints(const CameraId& camera) {
  constexpr uint32_t kFollowedUseCase = 2;
  // The source is tested first because calling an empty std::function throws.
  const bool followed = hint_source_ && hint_source_(camera).use_case_hint == kFollowedUseCase;
  return {.use_case_hint = followed ? kFollowedUseCase : 0};
}

ThrottleDecision PowerThrottleControllerBase::GetThrottleDecision(const ThrottleQuery& query) {
  // A copy, since another thread may replace the session or rehash the map once the lock is
  // released.
  const Session session = [&] {
    MutexLock lock(mutex_);
    const auto own = sessions_.find(query.camera_id);
    return own != sessions_.end() ? own->second : latest_session_;
  }();
  // Comes before the rules, so a session that blurs the background keeps its denoise at any
  // thermal status.
  const ThrottleDecision decision = query.feature == ThrottleFeature::kTnrDenoise && session.blurs_background
                                        ? ThrottleDecision::NoThrottle()
                                        : Decide(query, session);
  {
    MutexLock lock(mutex_);
    // Stores the new decision and compares the old one in a single step. A new key starts as "no
    // throttle", so a feature that was never throttled is not logged.
    if (std::exchange(last_decisions_[{query.camera_id, query.feature}], decision) == decision) return decision;
  }
  LOG(INFO) << "camera thermal status: " << ThrottleFeatureToString(query.feature) << " " << decision << " for camera "
            << query.camera_id.GetVorivuCameraHalIdDeprecated() << " at frame " << query.frame_number;
  return decision;
}

bool PowerThrottleControllerBase::IsRear(const CameraId& camera, LensType lens) {
  // The module is looked up only for cameras with characteristics; one without them counts as no
  // rear camera.
  if (camera.GetCameraCharacteristics() == nullptr) return false;
  const ModuleSpec& module = camera.GetModuleSpec();
  return module.position == CameraPosition::kRear && module.lens_type == lens;
}

std::optional<MulticamState> PowerThrottleControllerBase::FindMulticamState(const ThrottleQuery& query) {
  if (query.request_metadata == nullptr || !query.request_metadata->Exists(rezaz_vendor_tags::kMulticamState))
    return std::nullopt;
  // A state that is present but cannot be read is treated like an absent one.
  const StatusOr<MulticamState> state = GetMulticamState(*query.request_metadata);
  return state.ok() ? std::optional(*state) : std::nullopt;
}

uint8_t PowerThrottleControllerBase::GetCaptureState(const ThrottleQuery& query) {
  if (query.request_metadata == nullptr) return 0;
  return query.request_metadata->GetFirst<uint8_t>(rezaz_vendor_tags::kCaptureState).value_or(0);
}

std::optional<std::pair<int32_t, int32_t>> PowerThrottleControllerBase::FindRequestedFpsRange(
    const ThrottleQuery& query) {
  if (query.request_metadata == nullptr) return std::nullopt;
  const auto range = query.request_metadata->GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  // Both ends of the range are needed, so a shorter entry counts as no request.
  return range.size() >= 2 ? std::optional(std::pair(range[0], range[1])) : std::nullopt;
}

bool PowerThrottleControllerBase::IsMotionDeblurFollower(const ThrottleQuery& query) {
  if (query.request_metadata == nullptr || !IsRear(query.camera_id, LensType::kWide) ||
      query.request_metadata->GetFirst<uint8_t>(rezaz_vendor_tags::kAdaptiveStreamRequest).value_or(0) == 0) {
    return false;
  }
  const std::optional<MulticamState> state = FindMulticamState(query);
  // The follower count comes from metadata, so it is limited to the array's size before the span
  // is cut.
  return state.has_value() &&
         std::ranges::count(
             std::span(state->followers).first(std::min<size_t>(state->num_followers, state->followers.size())),
             query.camera_id.GetVorivuCameraHalIdDeprecated(), &MulticamState::Follower::camera_id) > 0;
}

std::optional<MulticamState> PowerThrottleControllerBase::FindFollowingTeleState(const ThrottleQuery& query) {
  if (!IsRear(query.camera_id, LensType::kTele)) return std::nullopt;
  const std::optional<MulticamState> state = FindMulticamState(query);
  // The state is returned only if another camera leads; a leading tele camera gets nothing.
  return state.has_value() && state->lead_camera_id != query.camera_id.GetVorivuCameraHalIdDeprecated() ? state
                                                                                                        : std::nullopt;
}

bool PowerThrottleControllerBase::SlowsFaceDetection(const ThrottleQuery& query, const Session& session) {
  // Rates of 60 and 90 are slowed, 120 is not, and 240 is again. At other rates only first-party
  // portrait sessions on the rear wide camera are slowed.
  return session.max_fps >= 240 || (session.max_fps >= 60 && session.max_fps < 120) ||
         (session.portrait_mode && session.camera_app_first_party && IsRear(query.camera_id, LensType::kWide));
}

bool PowerThrottleControllerBase::IsTooBrightForTnr(const ThrottleQuery& query, const Session& session) const {
  // Only a session of exactly 15 to 30 fps uses the photo threshold. A gain equal to the threshold
  // is not too bright.
  const int32_t threshold =
      session.IsPhotoRange() ? switches_.gain_tnr_photo_threshold : switches_.gain_tnr_video_threshold;
  return session.camera_app_first_party && query.exposure_data != nullptr &&
         IsRear(query.camera_id, LensType::kNormal) && query.exposure_data->total_gain < static_cast<float>(threshold);
}

}  // namespace rezaz
