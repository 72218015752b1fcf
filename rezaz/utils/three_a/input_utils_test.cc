/*
 * Compares whole windows as tuples, reading each offset at two decimations. This separates the
 * part of an offset that is counted in frames, which stays, from the delay, which shrinks.
 */
#include "rezaz/utils/three_a/input_utils.h"

#include <gtest/gtest.h>

#include <tuple>

namespace rezaz {
namespace {

// Size, skip, offset without and with a decimation of 3, slack.
auto Shape(const WindowParams& window) {
  return std::tuple(window.size, window.skip, window.offset.GetValue(1), window.offset.GetValue(3),
                    window.acceptable_slack);
}

TEST(ThreeAWindowTest, OnlyTheDelayShrinksWithDecimation) {
  const ThreeAInputWindowConfig single = {.period = 3, .delay = 2, .stats_window_size = 9};
  const ThreeAInputWindowConfig sliding = {.period = 3, .delay = 2, .sliding = true, .stats_window_size = 9};
  EXPECT_EQ(Shape(MakeSlidingWindowParams(single)), std::tuple(1, 3, 0, 0, 0));
  EXPECT_EQ(Shape(MakeSlidingWindowParams(sliding)), std::tuple(9, 3, -6, -6, 0));
  EXPECT_EQ(Shape(MakeDelayedWindowParams(single)), std::tuple(1, 3, -6, -2, 0));
  // The window size gives -6. The delay of 2 periods adds -6 without decimation and -2 with a
  // decimation of 3, hence -12 and -8.
  EXPECT_EQ(Shape(MakeDoubledWindowParams(sliding)), std::tuple(9, 3, -12, -8, 6));
  EXPECT_EQ(Shape(MakeStridedWindowParams({.period = 2, .stats_window_size = 3})), std::tuple(5, 2, -3, -3, 0));
}

}  // namespace
}  // namespace rezaz
