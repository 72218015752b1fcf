// The chip family's own throttle, for products that choose no other. Sessions that may run at 30 frames per second or
// less are spared until the device is very hot.
#pragma once

#include <string>
#include <utility>

#include "rezaz/controllers/power_throttle/power_throttle_controller_base.h"

namespace rezaz {

class RuzPowerThrottleController final : public PowerThrottleControllerBase {
 public:
  explicit RuzPowerThrottleController(AppConfigHintSource hint_source = {})
      : PowerThrottleControllerBase({.adaptive_stream = false, .gain_tnr_photo_threshold = 16},
                                    std::move(hint_source)) {}

  std::string GetName() const override { return "ruz-power-throttle-controller"; }

 private:
  ThrottleDecision Decide(const ThrottleQuery& query, const Session& session) const override;
  ThrottleDecision DecideGlobalFrameRate(const ThrottleQuery& query, const Session& session) const;
  static bool IsIdleTeleFollower(const ThrottleQuery& query);
};

}  // namespace rezaz
