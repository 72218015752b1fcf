// The device's power controller: which boosts a launch, a configuration and a request start, and that a close ends
// them.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/powerhal/camera_powerhal_impl.h"
#include "rezaz/controllers/powerhal/powerhal_controller.h"

namespace rezaz {

class GenericPowerHalController : public PowerHalController {
 public:
  // `pa_kill_level` gives the model's boost for a launch: 1 to 3, or none for any other number.
  GenericPowerHalController(std::shared_ptr<CameraPowerHalImpl> client, std::function<int32_t()> pa_kill_level,
                            bool uclamp_feature_enabled);

  std::string GetName() const override { return "PowerHalController"; }

  void OnCameraOpen(bool no_relaunch_boost) override;
  void IncrementActiveSessions() override { client_->IncrementActiveSessions(); }
  void OnConfigureStreams(const PowerHalSessionConfig& config) override;
  void OnRequest(const PowerHalRequestInfo& info) override;
  void UnsetPowerStreamingMode() override { client_->UnsetPowerStreamingMode(); }
  void DecrementActiveSessions() override { client_->DecrementActiveSessions(); }
  void OnSessionClose() override;

  void UpdateSessionConfig(const std::function<PowerHalSessionConfig(PowerHalSessionConfig)>& update) override;
  void SetExternalAppHints(AppConfigHintMap hints) override;
  void SetFixedFpsCondition(bool fixed_frame_rate) override;
  bool GetFixedFpsCondition() const override;

  void SetBoost(BoostMode mode, Duration duration) override;
  void CancelBoost(BoostMode mode) override;
  bool IsBoostSupported(BoostMode mode) const override { return client_->IsBoostSupported(BoostModeToString(mode)); }
  bool IsBoostActive(BoostMode mode) const override;

  void SetPowerStreamingMode(uint64_t modes) override { client_->SetPowerStreamingMode(modes); }
  uint64_t GetPowerStreamingMode() const override { return client_->GetPowerStreamingMode(); }
  int32_t GetActiveSessions() const override { return client_->GetActiveSessions(); }
  std::shared_ptr<CameraPowerHal> GetPowerHal() const override { return client_; }

 private:
  // What a close forgets.
  struct Session {
    bool high_performance_boost_enabled = false;
    bool extended_launch_done = false;
    bool backend_boost_done = false;
    std::optional<uint32_t> thermal_status;
    std::optional<BoostMode> thermal_boost;
    std::optional<int> multicam_countdown;  // requests with one camera that the boost still lasts; none: it is off
  };

  void SetBoostLocked(BoostMode mode, Duration duration) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CancelBoostLocked(BoostMode mode) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Starts a boost without an end, or cancels one; false when it was so already.
  bool SwitchBoost(BoostMode mode, bool on) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  void EndHints();
  void StartPaKillBoost() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ForgetThermalStatus() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ApplyThermalRule(uint32_t thermal_status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ApplyMetadataRules(const CameraMetadata& request, int64_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ApplyMulticamRule(int32_t active_camera_count) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ApplyUclampRule(const PowerHalRequestInfo& info) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ApplyFixedFpsRule() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ApplyCpuPerformanceRule(const CameraId& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::shared_ptr<CameraPowerHalImpl> client_;
  const std::function<int32_t()> pa_kill_level_;
  const bool uclamp_feature_enabled_;
  const bool capture_cpu_throttle_enabled_;
  const bool shot_boost_enabled_;
  const bool fixed_fps_range_boost_enabled_;

  mutable Mutex mutex_;                                              // not held while somebody waits for the service
  std::map<BoostMode, Duration> deadlines_ ABSL_GUARDED_BY(mutex_);  // on the boot clock; until they are cancelled
  std::set<uint32_t> supported_severities_ ABSL_GUARDED_BY(mutex_);
  AppConfigHintMap external_app_hints_ ABSL_GUARDED_BY(mutex_);
  bool fixed_fps_condition_ ABSL_GUARDED_BY(mutex_) = false;

  // Of the latest opening and the latest configuration.
  Session session_ ABSL_GUARDED_BY(mutex_);
  bool no_relaunch_boost_ ABSL_GUARDED_BY(mutex_) = false;
  bool extended_launch_ ABSL_GUARDED_BY(mutex_) = false;
  PowerHalSessionConfig config_ ABSL_GUARDED_BY(mutex_);
  bool shot_on_video_start_ ABSL_GUARDED_BY(mutex_) = false;
  bool uclamp_eligible_ ABSL_GUARDED_BY(mutex_) = false;
  bool fixed_fps_boost_done_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
