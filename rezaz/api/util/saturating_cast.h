// Conversions from floating point that are defined for every value, and give what the phone's processor gives.
#pragma once

#include <cmath>
#include <concepts>
#include <limits>

namespace rezaz {

// Truncates. What does not fit becomes the nearest integer that does; NaN becomes 0.
template <std::integral Int, std::floating_point Float>
constexpr Int SaturatingCast(Float value) {
  using Limits = std::numeric_limits<Int>;
  if (value != value) return 0;
  if (value <= static_cast<Float>(Limits::min())) return Limits::min();
  if (value >= static_cast<Float>(Limits::max())) return Limits::max();
  return static_cast<Int>(value);
}

// The same, to nearest with halves away from zero.
template <std::integral Int, std::floating_point Float>
Int SaturatingRound(Float value) {
  return SaturatingCast<Int>(std::round(value));
}

}  // namespace rezaz
