#include "rezaz/api/math/size_utils.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(SizeUtilsTest, RoundsTowardTheInfinities) {
  const struct {
    int64_t value, down, up;
  } kCases[] = {{0, 0, 0}, {1, 0, 8}, {8, 8, 8}, {-1, -8, 0}, {-9, -16, -8}, {0xFFFFFFFF, 0xFFFFFFF8, 0x100000000}};
  for (const auto& [value, down, up] : kCases) {
    EXPECT_EQ(AlignDown(value, 8), down);
    EXPECT_EQ(AlignUp(value, 8), up);
    EXPECT_EQ(DivideRoundUp(value, 8), up / 8);
  }
}

TEST(SizeUtilsDeathTest, AlignsToPowersOfTwoOnly) { EXPECT_DEATH(AlignUp(4, 3), "3 is not a power of 2"); }

}  // namespace
}  // namespace rezaz
