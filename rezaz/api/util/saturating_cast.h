// Converts a floating-point number to an integer with the same result on every processor, whatever the number.
#pragma once

#include <cmath>
#include <concepts>
#include <limits>

namespace rezaz {

// Truncates toward zero. What does not fit becomes the nearest limit, and a NaN becomes 0.
template <std::integral Integer, std::floating_point Float>
constexpr Integer SaturatingCast(Float value) {
  using Limits = std::numeric_limits<Integer>;
  if (value != value) return 0;
  if (value <= static_cast<Float>(Limits::min())) return Limits::min();
  if (value >= static_cast<Float>(Limits::max())) return Limits::max();
  return static_cast<Integer>(value);
}

// The same, to nearest with halves away from zero.
template <std::integral Integer, std::floating_point Float>
Integer SaturatingRound(Float value) {
  return SaturatingCast<Integer>(std::round(value));
}

}  // namespace rezaz
