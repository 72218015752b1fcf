/*
 * Compares ToFloat with the plain cast for all 65536 bit patterns of a half.
 */
#include "rezaz/api/util/half.h"

#include <gtest/gtest.h>

#include <cmath>

namespace rezaz {
namespace {

TEST(HalfTest, EveryValueReadsAsItsCast) {
  for (uint32_t bits = 0; bits <= 0xFFFF; ++bits) {
    const auto half = std::bit_cast<android::half>(static_cast<uint16_t>(bits));
    const auto expected = static_cast<float>(half);
    const float value = ToFloat(half);
    if (std::isnan(expected)) {
      ASSERT_TRUE(std::isnan(value)) << bits;
    } else {
      // Comparing bits tells -0 from 0, which == would not; NaNs are exempt, as their bits may
      // differ.
      ASSERT_EQ(std::bit_cast<uint32_t>(value), std::bit_cast<uint32_t>(expected)) << bits;
    }
  }
}

}  // namespace
}  // namespace rezaz
