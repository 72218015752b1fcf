#include "platform/algorithms/z3a/settling_step.h"

#include <gtest/gtest.h>

namespace rezaz::z3a {
namespace {

TEST(SettlingStepTest, AnotherSceneIsFollowedAtOnceThoughTheLightFlickered) {
  for (const double flicker : {0.06, 0.3}) {
    SettlingStep step;
    double exposure = 0;
    for (int frame = 0; frame < 100; ++frame) exposure += step.Take((frame % 2 == 0 ? flicker : -flicker) - exposure);
    EXPECT_NEAR(exposure, 0, 0.05);
    EXPECT_TRUE(step.has_settled(flicker));

    constexpr double kDarker = 1.5;
    EXPECT_FALSE(step.has_settled(kDarker));
    for (int frame = 0; frame < 5; ++frame) exposure += step.Take(kDarker - exposure);
    EXPECT_NEAR(exposure, kDarker, 0.1);
  }
}

}  // namespace
}  // namespace rezaz::z3a
