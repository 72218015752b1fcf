/*
 * Decides which power boosts a camera session gets and when they end. Opening the camera starts a
 * launch boost, configuring streams chooses the modes and resets the per-configuration state, each
 * request applies the rules for heat, metadata, number of cameras and frame rate, and closing
 * cancels what is left. The mutex guards the state, and the Apply methods and those ending in
 * Locked expect it to be held. deadlines_ records which boosts this controller has started, which
 * lets SwitchBoost send a hint only on a change.
 */
#include "rezaz/controllers/powerhal/generic_powerhal_controller.h"

#include <algorithm>

#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

namespace zch = android::vorivu_camera_hal;
using enum BoostMode;

constexpr Property<bool> kCaptureCpuThrottleEnabled{"vendor.camera.debug.capture_cpu_throttle_enabled", true,
                                                    "false: no power hint while a photo is taken"};
// Read in two ways: Get yields true when nothing is set, which gives the extended launch, while
// Find with a fallback of false gives the video-start boost only to those who set it.
constexpr Property<bool> kExtendedLaunchBoost{
    "persist.vendor.camera.extended_launch_boost", true,
    "false: a short boost at a launch; set to true: also one when a video of 60 fps or more starts"};
constexpr Property<bool> kFixedFpsRangeBoost{"persist.vendor.camera.fixed_fps_range_boost", false,
                                             "a boost for sessions with a fixed frame rate"};
constexpr Property<bool> kHighPerformanceBoost{"vendor.camera.debug.camera_high_performance_boost_enabled", false,
                                               "a boost for the whole session"};
constexpr ExperimentFlag kExtendedLaunchMs("extended_launch_boost_duration_ms_flag", 2000);
constexpr ExperimentFlag kReclaimMemory("reclaim_donated_memory_flag", false);

// By severity and by level, both from 1.
constexpr BoostMode kThermalBoostTypes[] = {kThermalLight,    kThermalModerate,  kThermalSevere,
                                            kThermalCritical, kThermalEmergency, kThermalShutdown};
constexpr BoostMode kPaKillBoosts[] = {kPaKillLevel1, kPaKillLevel2, kPaKillLevel3};

// What a close cancels whether or not this controller has started it, and what only if it has.
constexpr BoostMode kAlwaysCancelled[] = {kVideoRecording, kHighPerformance, kLaunchExtended, kBackend, kMulticam};
// SwitchBoost skips those without an entry in deadlines_, so a close sends no cancel for them.
constexpr BoostMode kCancelledIfStarted[] = {kCaptureCpuThrottle, kPaKillLevel1,       kPaKillLevel2,
                                             kPaKillLevel3,       kAdjustCamUclampMin, kReclaimDonatedMemory,
                                             kFixedFps,           kCpuPerformance};

// Requests with fewer than two active cameras that the boost outlives. It is cancelled on the 11th
// in a row, so a short drop to one camera does not toggle it.
constexpr int kMulticamLingerRequests = 10;
constexpr float kHighVideoFps = 60;
constexpr uint8_t kTakingPhoto = 1;
constexpr uint32_t kCpuPerformanceUseCase = 3;

Duration SinceBoot() { return Nanoseconds(GetCurrentBootTimeNanos()); }

}  // namespace

// The properties read here hold for the life of the controller. Those for the high-performance and
// the launch boost are read again whenever a camera opens.
GenericPowerHalController::GenericPowerHalController(std::shared_ptr<CameraPowerHalImpl> client,
                                                     std::function<int32_t()> pa_kill_level,
                                                     bool uclamp_feature_enabled)
    : client_(std::move(client)),
      pa_kill_level_(std::move(pa_kill_level)),
      uclamp_feature_enabled_(uclamp_feature_enabled),
      capture_cpu_throttle_enabled_(kCaptureCpuThrottleEnabled.Get()),
      shot_boost_enabled_(kExtendedLaunchBoost.Find().value_or(false)),
      fixed_fps_range_boost_enabled_(kFixedFpsRangeBoost.Get()) {}

void GenericPowerHalController::OnCameraOpen(bool no_relaunch_boost) {
  const MutexLock lock(mutex_);
  session_.high_performance_boost_enabled = kHighPerformanceBoost.Get();
  extended_launch_ = kExtendedLaunchBoost.Get();
  no_relaunch_boost_ = no_relaunch_boost;
  SetBoostLocked(kLaunch, extended_launch_ ? Seconds(1) : Milliseconds(300));
}

void GenericPowerHalController::OnConfigureStreams(const PowerHalSessionConfig& config) {
  // Other cameras need the mutex while this one waits for the answers.
  std::set<uint32_t> supported_severities;
  // Severities count from 1, so the first entry of the table is severity 1 and the last is 6.
  for (uint32_t severity = 1; const BoostMode mode : kThermalBoostTypes) {
    if (IsBoostSupported(mode)) supported_severities.insert(severity);
    ++severity;
  }

  const MutexLock lock(mutex_);
  // Adds to what is known and removes nothing, so a severity found once stays known.
  supported_severities_.merge(supported_severities);
  // The test is whether a countdown exists, not whether it is above 0: one that has reached 0
  // still has its boost on.
  if (std::exchange(session_.multicam_countdown, std::nullopt)) CancelBoostLocked(kMulticam);
  config_ = config;
  if (config.launch_configuration) StartPaKillBoost();
  // Cameras that are open together have the modes of each.
  if (const uint64_t modes = client_->GetPowerStreamingMode(); modes == 0 || client_->GetActiveSessions() > 1) {
    // With two sessions, 0b010 already on and 0b100 from this one give 0b110. A single session
    // sets its modes only if none are on.
    client_->SetPowerStreamingMode(modes | config.streaming_modes);
  }
  // Makes the next request choose the thermal boost afresh, even at an unchanged status, since
  // more severities may be known by now.
  ForgetThermalStatus();

  // A rate of 60 counts in fps_a, but fps_b has to be above it.
  shot_on_video_start_ =
      shot_boost_enabled_ && config.video_session && (config.fps_a == kHighVideoFps || config.fps_b > kHighVideoFps);
  if (session_.high_performance_boost_enabled) SetBoostLocked(kHighPerformance, InfiniteDuration());
  SwitchBoost(kReclaimDonatedMemory,
              config.video_session && !config.reclaim_memory_disabled && kReclaimMemory.GetBoolValue());
  // Once per session, and only while no other session is active. A reconfiguration does not repeat
  // it.
  if (!session_.backend_boost_done && !config.backend_boost_disabled && client_->GetActiveSessions() == 1) {
    SetBoostLocked(kBackend, Milliseconds(300));
    session_.backend_boost_done = true;
  }
  fixed_fps_boost_done_ = false;
  uclamp_eligible_ =
      uclamp_feature_enabled_ && config.video_session && !no_relaunch_boost_ && config.video_hints_blocked;
  // Each configuration starts without it; ApplyUclampRule switches it on again if a request calls
  // for it.
  SwitchBoost(kAdjustCamUclampMin, false);
}

void GenericPowerHalController::OnRequest(const PowerHalRequestInfo& info) {
  const MutexLock lock(mutex_);
  // The flag is set by the first request, so the boost starts with that one and not with later
  // ones.
  if (extended_launch_ && !std::exchange(session_.extended_launch_done, true)) {
    SetBoostLocked(kLaunchExtended, Milliseconds(kExtendedLaunchMs.GetIntValue()));
  }
  ApplyThermalRule(info.thermal_status);
  if (info.request_metadata != nullptr) ApplyMetadataRules(*info.request_metadata, info.frame_number);
  // This one setting holds back both the multicam and the uclamp rule.
  if (!config_.multicam_boost_disabled) {
    ApplyMulticamRule(info.active_camera_count);
    ApplyUclampRule(info);
  }
  ApplyFixedFpsRule();
  if (info.camera_id != nullptr) ApplyCpuPerformanceRule(*info.camera_id);
}

void GenericPowerHalController::OnSessionClose() {
  // A separate method, so that the mutex is free again before the wait for the service and other
  // callers are not held up.
  EndHints();
  client_->AwaitHints();
}

void GenericPowerHalController::EndHints() {
  const MutexLock lock(mutex_);
  CancelBoostLocked(kLaunch);
  // Follows the cancel, which would otherwise end this short boost as well.
  if (!no_relaunch_boost_) SetBoostLocked(kLaunch, Milliseconds(100));
  // Cancels the boosts of all known severities, whether or not one is on.
  for (const uint32_t severity : supported_severities_) CancelBoostLocked(kThermalBoostTypes[severity - 1]);
  for (const BoostMode mode : kAlwaysCancelled) CancelBoostLocked(mode);
  for (const BoostMode mode : kCancelledIfStarted) SwitchBoost(mode, false);
  // Clears the once-per-session flags, so that the next session gets its launch and backend boosts
  // again.
  session_ = {};
}

void GenericPowerHalController::UpdateSessionConfig(
    const std::function<PowerHalSessionConfig(PowerHalSessionConfig)>& update) {
  const MutexLock lock(mutex_);
  // The update works on a copy under the mutex, so a request sees either the old configuration or
  // the new one. An empty function changes nothing.
  if (update) config_ = update(config_);
}

void GenericPowerHalController::SetExternalAppHints(AppConfigHintMap hints) {
  const MutexLock lock(mutex_);
  // The old map leaves with the parameter and is freed after the mutex is released.
  external_app_hints_.swap(hints);
}

void GenericPowerHalController::SetFixedFpsCondition(bool fixed_frame_rate) {
  const MutexLock lock(mutex_);
  fixed_fps_condition_ = fixed_frame_rate;
}

bool GenericPowerHalController::GetFixedFpsCondition() const {
  const MutexLock lock(mutex_);
  return fixed_fps_condition_;
}

void GenericPowerHalController::SetBoost(BoostMode mode, Duration duration) {
  const MutexLock lock(mutex_);
  SetBoostLocked(mode, duration);
}

void GenericPowerHalController::CancelBoost(BoostMode mode) {
  const MutexLock lock(mutex_);
  CancelBoostLocked(mode);
}

bool GenericPowerHalController::IsBoostActive(BoostMode mode) const {
  const MutexLock lock(mutex_);
  const auto deadline = deadlines_.find(mode);
  // An entry outlives its deadline until it is cancelled, so the time has to be compared too.
  return deadline != deadlines_.end() && deadline->second > SinceBoot();
}

void GenericPowerHalController::SetBoostLocked(BoostMode mode, Duration duration) {
  // A duration of zero or less records nothing, so such a boost does not count as started.
  if (duration > ZeroDuration()) deadlines_[mode] = SinceBoot() + duration;
  // An infinite duration becomes INT32_MAX milliseconds, almost 25 days. Plain narrowing could
  // make it negative, which means cancel.
  client_->SetPowerBoost(BoostModeToString(mode),
                         std::clamp<int64_t>(ToInt64Milliseconds(duration), INT32_MIN, INT32_MAX));
}

void GenericPowerHalController::CancelBoostLocked(BoostMode mode) {
  deadlines_.erase(mode);
  client_->CancelPowerBoost(BoostModeToString(mode));
}

// Returns whether anything changed. A timed boost that has run out still counts as on here, since
// only a cancel removes its entry.
bool GenericPowerHalController::SwitchBoost(BoostMode mode, bool on) {
  if (on == deadlines_.contains(mode)) return false;
  on ? SetBoostLocked(mode, InfiniteDuration()) : CancelBoostLocked(mode);
  return true;
}

void GenericPowerHalController::StartPaKillBoost() {
  const int32_t level = pa_kill_level_();
  // Level 2 gives the second entry for two seconds. Level 0 and levels above 3 give no boost.
  if (level >= 1 && level <= std::ssize(kPaKillBoosts)) SetBoostLocked(kPaKillBoosts[level - 1], Seconds(2));
}

void GenericPowerHalController::ForgetThermalStatus() {
  session_.thermal_status.reset();
  if (const auto boost = std::exchange(session_.thermal_boost, std::nullopt)) CancelBoostLocked(*boost);
}

// The boost of the highest severity that the service knows and the status has reached.
void GenericPowerHalController::ApplyThermalRule(uint32_t thermal_status) {
  // An empty status equals no number, so the first request after a reset gets past this line even
  // with status 0.
  if (thermal_status == session_.thermal_status) return;
  // Has to come before the new status is stored, as it clears the stored one.
  ForgetThermalStatus();
  session_.thermal_status = thermal_status;
  // With severities 1, 3 and 5 known and a status of 4, this finds 5. The one before it is 3,
  // whose boost is at index 2. A status below all known severities finds the first one, and there
  // is no boost.
  const auto too_high = supported_severities_.upper_bound(thermal_status);
  if (too_high == supported_severities_.begin()) return;
  session_.thermal_boost = kThermalBoostTypes[*std::prev(too_high) - 1];
  SetBoostLocked(*session_.thermal_boost, InfiniteDuration());
}

void GenericPowerHalController::ApplyMetadataRules(const CameraMetadata& request, int64_t frame_number) {
  if (config_.capture_cpu_throttle_allowed && capture_cpu_throttle_enabled_) {
    // A request without the tag compares as unequal and so ends the boost.
    SwitchBoost(kCaptureCpuThrottle, request.GetFirst<uint8_t>(rezaz_vendor_tags::kCaptureState) == kTakingPhoto);
  }
  if (!config_.video_hints_allowed || config_.video_hints_blocked) return;
  const zch::OutputIntent intent{request.GetFirst<uint8_t>(uint32_t{zch::kOutputIntent}).value_or(0)};
  const bool recording = intent == zch::OutputIntent::kVideo || intent == zch::OutputIntent::kVideoSnapshot;
  // Goes on only when recording starts or stops, so the log line and the shot boost do not come
  // with every request.
  if (!SwitchBoost(kVideoRecording, recording)) return;
  LOG(INFO) << "frame:(" << frame_number << (recording ? "), Start Video Streaming" : "), Stop Video Streaming");
  if (recording && shot_on_video_start_) SetBoostLocked(kShot, Seconds(1));
}

void GenericPowerHalController::ApplyMulticamRule(int32_t active_camera_count) {
  std::optional<int>& countdown = session_.multicam_countdown;
  if (active_camera_count >= 2) {
    // Sent once, when no countdown is running. Later requests with two cameras only refill the
    // countdown.
    if (!countdown) SetBoostLocked(kMulticam, InfiniteDuration());
    countdown = kMulticamLingerRequests;
  } else if (countdown && (*countdown)-- == 0) {
    CancelBoostLocked(kMulticam);
    countdown.reset();
  }
}

void GenericPowerHalController::ApplyUclampRule(const PowerHalRequestInfo& info) {
  // A request that is no candidate leaves the boost as it is; a candidate from another kind of
  // camera switches it off.
  if (!uclamp_eligible_ || !info.uclamp_candidate || info.camera_id == nullptr) return;
  const ModuleSpec& module = info.camera_id->GetModuleSpec();
  SwitchBoost(kAdjustCamUclampMin, module.position == CameraPosition::kRear &&
                                       (module.lens_type == LensType::kWide || module.lens_type == LensType::kTele));
}

void GenericPowerHalController::ApplyFixedFpsRule() {
  if (!fixed_fps_range_boost_enabled_ || config_.video_hints_allowed || !fixed_fps_condition_) return;
  // The flag is cleared by each configuration, so the boost comes once for each, with the first
  // request that meets the condition.
  if (!std::exchange(fixed_fps_boost_done_, true)) SetBoostLocked(kFixedFps, Seconds(4));
}

void GenericPowerHalController::ApplyCpuPerformanceRule(const CameraId& camera) {
  const auto hints = external_app_hints_.find(camera.GetVorivuCameraHalIdDeprecated());
  if (hints != external_app_hints_.end() && hints->second.use_case_hint == kCpuPerformanceUseCase) {
    // Requests only switch it on. It ends with the session, through kCancelledIfStarted.
    SwitchBoost(kCpuPerformance, true);
  }
}

}  // namespace rezaz
