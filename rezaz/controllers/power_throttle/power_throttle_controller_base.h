// What every throttle controller does besides deciding: it keeps what is known of the session, and logs a decision when
// it changes.
#pragma once

#include <functional>
#include <optional>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/power_throttle/throttle_switches.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {

// Asks the system's configuration provider. May be empty.
using AppConfigHintSource = std::function<AppConfigHints(const CameraId&)>;

class PowerThrottleControllerBase : public PowerThrottleController {
 public:
  void UpdateConfig(const CameraId& camera, const PowerThrottleStreamConfig& config,
                    const CameraMetadata* session_parameters) final;
  AppConfigHints GetExternalAppHints(const CameraId& camera) final;
  ThrottleDecision GetThrottleDecision(const ThrottleQuery& query) final;

 protected:
  static constexpr float kFullRate = 30;  // frames per second
  static constexpr float kHalfRate = 15;
  static constexpr float kReducedShare = 0.8F;  // of the sensor's rate

  // Values of the request's capture state.
  static constexpr uint8_t kCapturingPhoto = 1;
  static constexpr uint8_t kCapturingVideo = 2;

  struct Session : PowerThrottleStreamConfig {
    bool IsPhotoRange() const { return min_fps == 15 && max_fps == 30; }

    bool portrait_mode = false;
    bool continuous_bokeh = false;
    bool camera_app_first_party = false;
    // The temporal denoise then has to run, for it also converts the pictures to what is blurred.
    bool blurs_background = false;
  };

  PowerThrottleControllerBase(const ThrottleSwitches& switches, AppConfigHintSource hint_source)
      : switches_(switches.WithPropertyOverrides()), hint_source_(std::move(hint_source)) {}

  virtual ThrottleDecision Decide(const ThrottleQuery& query, const Session& session) const = 0;

  // For the rules.
  static ThrottleDecision BypassIf(bool bypass) {
    return bypass ? ThrottleDecision::Bypass() : ThrottleDecision::NoThrottle();
  }
  static ThrottleDecision HalfRateIf(bool half) {
    return ThrottleDecision::FrameRateLimit(half ? kHalfRate : kFullRate);
  }
  static bool IsRear(const CameraId& camera, LensType lens);
  static std::optional<MulticamState> FindMulticamState(const ThrottleQuery& query);
  static uint8_t GetCaptureState(const ThrottleQuery& query);
  static std::optional<std::pair<int32_t, int32_t>> FindRequestedFpsRange(const ThrottleQuery& query);

  // The rear wide camera runs only to sharpen the lead's moving faces.
  static bool IsMotionDeblurFollower(const ThrottleQuery& query);

  // The state of the rear tele camera while another one leads.
  static std::optional<MulticamState> FindFollowingTeleState(const ThrottleQuery& query);

  // Whether faces are looked for at half the rate even on a cool device.
  static bool SlowsFaceDetection(const ThrottleQuery& query, const Session& session);
  bool IsTooBrightForTnr(const ThrottleQuery& query, const Session& session) const;

  const ThrottleSwitches switches_;

 private:
  const AppConfigHintSource hint_source_;

  Mutex mutex_;  // never held while deciding or logging
  // Several cameras can be open at once, each with a frame rate of its own.
  absl::flat_hash_map<CameraId, Session> sessions_ ABSL_GUARDED_BY(mutex_);
  Session latest_session_ ABSL_GUARDED_BY(mutex_);  // for cameras that no session named
  absl::flat_hash_map<std::pair<CameraId, ThrottleFeature>, ThrottleDecision> last_decisions_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
