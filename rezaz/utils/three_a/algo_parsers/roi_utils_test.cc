/*
 * Checks rebasing, contact along an edge and scaling, on values that floats hold exactly.
 */
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(RoiUtilsTest, OverlapIsMeasuredFromTheReference) {
  EXPECT_EQ(IntersectRects({5, 5, 15, 15}, {10, 10, 30, 30}), RectF(0, 0, 5, 5));
  EXPECT_EQ(IntersectRects({0, 0, 10, 10}, {10, 0, 20, 10}), std::nullopt);
}

TEST(RoiUtilsTest, ScalesIntoASensorMode) {
  EXPECT_EQ(ScaleRectToSensorOutput({100, 200, 300, 400}, {2, 2}, {100, 100}), RectF(0, 50, 100, 150));
  // Binning 0 counts as 1, so left is 100 and right is 100 - 200 = -100, then both are swapped.
  EXPECT_EQ(ScaleRectToSensorOutput({300, 200, 100, 400}, {0, 4}, {200, 0}), RectF(-100, 50, 100, 100));
}

}  // namespace
}  // namespace rezaz
