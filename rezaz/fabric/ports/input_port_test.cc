/*
 * Pins down how window offsets scale with decimation and which positive offsets the port's
 * constructor accepts.
 */
#include "rezaz/fabric/ports/input_port.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(InputPortTest, LagsShrinkWithDecimation) {
  const VariableOffset offset(-2, 5);
  // The 5 is divided by the factor and rounded up: factor 2 gives -2 - 3 = -5, factor 8 gives -2 -
  // 1 = -3.
  for (const auto& [factor, value] : {std::pair{1, -7}, {2, -5}, {3, -4}, {5, -3}, {8, -3}}) {
    EXPECT_EQ(offset.GetValue(factor), value) << factor;
  }
  // The added -2 counts in steps of skip: -1 - 2 * 4 = -9. At factor 4 the 8 shrinks to 2, which
  // gives -3.
  const WindowParams lagging = WindowParams{.skip = 4, .offset = -1}.WithOffset(-2);
  EXPECT_EQ(lagging.offset.GetValue(), -9);
  EXPECT_EQ(lagging.offset.GetValue(4), -3);
}

TEST(InputPortDeathTest, AWindowLooksAheadOnlyWithinItsStepOrItsSlack) {
  InputPort("step", {}, {.skip = 2, .offset = 1});
  InputPort("slack", {}, {.size = 3, .offset = 1, .acceptable_slack = 1});
  EXPECT_DEATH(InputPort("neither", {}, {.size = 3, .offset = 1}), "positive offset, name: neither");
}

}  // namespace
}  // namespace rezaz
