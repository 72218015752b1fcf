// One row of a table of questions to a throttle controller.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"

namespace rezaz {

struct ThrottleSituation {
  LensType lens = LensType::kNormal;  // of a rear camera
  PowerMode mode = PowerMode::kNormal;

  // The session.
  std::pair<int32_t, int32_t> fps = {15, 30};
  bool preview_only = false;
  bool conferencing = false;
  bool first_party = false;
  bool bokeh = false;

  // The request.
  bool follows = false;  // another camera leads
  bool deblur = false;
  int32_t decimation = 1;
  float zoom = 1;
  uint8_t capture_state = 0;
  std::optional<float> gain = {};
};

struct ThrottleCase {
  ThrottleFeature feature;
  std::string decision;
  ThrottleSituation situation;
};

// Configures a session and gives the decision as text.
std::string Ask(PowerThrottleController& controller, ThrottleFeature feature, const ThrottleSituation& situation);

}  // namespace rezaz
