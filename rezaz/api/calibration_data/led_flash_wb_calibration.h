// The colour of the LED flash as each camera module saw it in the factory. White balance gets it with its session.
#pragma once

#include <optional>
#include <utility>

#include <absl/container/flat_hash_map.h>

#include "rezaz/api/camera/module_spec.h"

namespace rezaz {

// A table that a reader hands out has both ratios in every entry.
struct LedFlashWbRatios {
  std::optional<float> r_over_g;
  std::optional<float> b_over_g;

  friend bool operator==(const LedFlashWbRatios&, const LedFlashWbRatios&) = default;
};

struct LedFlashWbCalibration : absl::flat_hash_map<std::pair<CameraPosition, LensType>, LedFlashWbRatios> {};

}  // namespace rezaz
