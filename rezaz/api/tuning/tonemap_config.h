// The tone curve that a request asks for, on its way to the gamma translator, and the curve that was applied.
#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// Numbered as the platform and zeruzeve::Camera2Api::TonemapMode do.
enum class TonemapMode : int32_t {
  kContrastCurve = 0,
  kFast = 1,
  kHighQuality = 2,
};

// Points of (input, output), both from 0 to 1, by rising input.
struct TonemapCurveData {
  std::vector<PointF> red;
  std::vector<PointF> green;
  std::vector<PointF> blue;

  friend bool operator==(const TonemapCurveData&, const TonemapCurveData&) = default;
};

struct TonemapConfig {
  TonemapMode mode = TonemapMode::kHighQuality;
  TonemapCurveData curve;  // replaces the tuned curve in the mode kContrastCurve

  friend bool operator==(const TonemapConfig&, const TonemapConfig&) = default;
};

}  // namespace rezaz
