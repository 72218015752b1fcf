// Compares floats that were computed in different ways, such as frame rates and apertures.
#pragma once

#include <algorithm>
#include <cmath>

namespace rezaz {

// The tolerance is absolute for magnitudes up to 1 and relative above. An infinity equals only itself.
inline bool FloatAlmostEquals(float a, float b) {
  constexpr float kTolerance = 1e-5f;
  if (std::isinf(a) || std::isinf(b)) return a == b;
  return std::abs(a - b) <= kTolerance * std::max({1.0f, std::abs(a), std::abs(b)});
}

}  // namespace rezaz
