// Rounding of sizes and offsets.
#pragma once

#include <cstdint>

namespace rezaz {

// False for 0 and below.
constexpr bool IsPowerOf2(int64_t value) { return value > 0 && (value & (value - 1)) == 0; }

// To a multiple of `alignment`, toward plus and minus infinity. Fatal unless the alignment is a power of two.
int64_t AlignUp(int64_t value, int64_t alignment);
int64_t AlignDown(int64_t value, int64_t alignment);

// For a divisor above 0.
constexpr int64_t DivideRoundUp(int64_t value, int64_t divisor) { return value / divisor + (value % divisor > 0); }

}  // namespace rezaz
