// The throttle of most products: fast sessions give way early, and all of them when the device is hot.
#pragma once

#include <string>
#include <utility>

#include "rezaz/controllers/power_throttle/power_throttle_controller_base.h"

namespace rezaz {

struct ThermalPolicy {
  PowerMode status_threshold = PowerMode::kLowPowerUltra;  // for sessions of that rate or more, and for a preview alone
  float fps_threshold = 60;
  PowerMode severe_status_threshold = PowerMode::kLowPowerExtreme;  // for all
};

struct PowerThrottleConfig {
  ThrottleSwitches switches = {};
  ThermalPolicy features = {};  // of those that have none of their own
  ThermalPolicy global_frame_rate = {.status_threshold = PowerMode::kLowPowerLight, .fps_threshold = 30};
  ThermalPolicy adaptive_stream = {.status_threshold = PowerMode::kLowPowerLight};
  ThermalPolicy murlane_multicam_sync = {.status_threshold = PowerMode::kLowPowerLight};
  float fusion_zoom_min = 2.5F;
  float fusion_zoom_max = 4.7F;
};

class GenericPowerThrottleController final : public PowerThrottleControllerBase {
 public:
  explicit GenericPowerThrottleController(const PowerThrottleConfig& config = {}, AppConfigHintSource hint_source = {})
      : PowerThrottleControllerBase(config.switches, std::move(hint_source)), config_(config) {}

  std::string GetName() const override { return "GenericPowerThrottleController"; }

 private:
  ThrottleDecision Decide(const ThrottleQuery& query, const Session& session) const override;
  ThrottleDecision DecideFaceDetection(const ThrottleQuery& query, const Session& session) const;
  ThrottleDecision DecideGlobalFrameRate(const ThrottleQuery& query, const Session& session) const;
  bool Fires(const ThermalPolicy& policy, const ThrottleQuery& query, const Session& session) const;

  static bool IsVideoBokeh(const Session& session) {
    return session.continuous_bokeh && session.camera_app_first_party;
  }
  static bool IsFusionFollower(const ThrottleQuery& query);

  const PowerThrottleConfig config_;
};

}  // namespace rezaz
