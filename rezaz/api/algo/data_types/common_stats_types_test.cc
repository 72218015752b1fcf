#include "rezaz/api/algo/data_types/common_stats_types.h"

#include <gtest/gtest.h>

namespace rezaz_api {
namespace {

TEST(WindowedGridStatisticsTest, TakesOnlyListsWithAValuePerCellAndDisparity) {
  WindowedGridStatistics stats({{4, 3}, {1, 1}}, std::vector<PdafRoi>(2), {}, {}, {}, -2, 5);
  EXPECT_EQ(stats.SetDenominatorLeft(std::vector<uint32_t>(64)).message(), "denominator_left size is 64, expected:65");
  EXPECT_FALSE(stats.GetDenominatorsLeft()->has_value());
  EXPECT_TRUE(stats.SetDenominatorLeft(std::vector<uint32_t>(65)).ok());
  EXPECT_TRUE(stats.GetDenominatorsLeft()->has_value());
  EXPECT_FALSE(stats.GetNumerators()->has_value());
}

}  // namespace
}  // namespace rezaz_api
