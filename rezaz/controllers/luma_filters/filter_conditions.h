// Under which conditions a picture was taken, for the filters that go by them. No product has such a filter yet.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/tuning/tuning_point.h"

namespace rezaz {

enum class EdgeMode : uint32_t { kOff = 0, kFast = 1, kHighQuality = 2 };  // as in ANDROID_EDGE_MODE

// Total exposures are the exposure time in ms times all gains.
struct FilterConditions {
  std::shared_ptr<const TuningPoint> tuning_point;  // may be null
  float input_tet = 1;
  float viewfinder_short_tet = 1;
  float viewfinder_long_tet = 1;
  std::optional<EdgeMode> edge_mode;  // none: the request does not say, or asks for no mode that a filter has
};

}  // namespace rezaz
