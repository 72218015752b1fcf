// Reads half-precision numbers in bulk: the grids of tone mapping hold thousands, which the nodes and drivers of a
// frame go through several times.
#pragma once

#include <bit>
#include <cstdint>

#include "platform/android/utils.h"

namespace rezaz {

// The same value as a cast, which calls a function of the compiler's library where the processor lacks the instruction.
inline float ToFloat(android::half value) {
  constexpr uint32_t kHalfInfinity = 0x7C00, kFloatInfinity = 0x7F800000;
  constexpr float kRebias = 0x1p112F;  // from the exponents of a half to those of a float
  const uint32_t bits = std::bit_cast<uint16_t>(value);
  const uint32_t magnitude = bits & 0x7FFF;
  const uint32_t rebiased = std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude << 13) * kRebias);
  const uint32_t special = magnitude << 13 | kFloatInfinity;  // infinite or no number
  return std::bit_cast<float>((magnitude < kHalfInfinity ? rebiased : special) | (bits & 0x8000) << 16);
}

}  // namespace rezaz
