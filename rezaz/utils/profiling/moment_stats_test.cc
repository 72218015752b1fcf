#include "rezaz/utils/profiling/moment_stats.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(MomentStatsTest, LargeIntegersNeitherOverflowNorTruncate) {
  MomentStats<int32_t> stats;
  for (const int32_t sample : {2, 4, 4, 4, 5, 5, 7, 9}) stats.Add(sample * 100'000'000);
  EXPECT_EQ(stats.minimum(), 200'000'000);
  EXPECT_EQ(stats.maximum(), 900'000'000);
  EXPECT_NEAR(stats.mean(), 5e8, 1e-3);
  EXPECT_NEAR(stats.StandardDeviation(), 2e8, 1e-3);
  EXPECT_NEAR(stats.Skewness(), 0.65625, 1e-9);
  EXPECT_NEAR(stats.Kurtosis(), 2.78125, 1e-9);
}

TEST(MomentStatsTest, TheMeanKeepsMovingAfterManyEqualSamples) {
  MomentStats<int32_t> stats;
  for (int i = 0; i < 1000; ++i) stats.Add(10);
  EXPECT_EQ(stats.Skewness(), 0);
  EXPECT_EQ(stats.Kurtosis(), 0);
  for (int i = 0; i < 1000; ++i) stats.Add(11);
  EXPECT_NEAR(stats.mean(), 10.5, 1e-9);
}

}  // namespace
}  // namespace rezaz
