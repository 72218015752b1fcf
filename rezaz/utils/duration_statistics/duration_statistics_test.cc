/*
 * Feeds whole milliseconds to one object, case after case, and compares the printed text.
 */
#include "rezaz/utils/duration_statistics/duration_statistics.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(DurationStatistics, PrintsTheMomentsOfWhatWasAddedSinceTheReset) {
  // For 1, 2, 3 and 10 the mean is 4 and the squared deviations are 9 + 4 + 1 + 36 = 50, so the
  // standard deviation is sqrt(50 / 4) = 3.53553.
  const std::pair<std::vector<int>, const char*> kCases[] = {
      {{1, 2, 3, 10}, "(count=4, min=1ms, max=10ms, mean=4ms, stddev=3.53553ms, skew=1.01823, kurtosis=2.2304)"},
      {{5, 5, 5}, "(count=3, min=5ms, max=5ms, mean=5ms, stddev=0ms, skew=0, kurtosis=0)"},
      {{}, "(count=0, min=0ms, max=0ms, mean=0ms, stddev=0ms, skew=0, kurtosis=0)"},
  };
  DurationStatistics statistics;
  for (const auto& [milliseconds, text] : kCases) {
    for (const int value : milliseconds) statistics.Add(Milliseconds(value));
    EXPECT_EQ(testing::PrintToString(statistics), text);
    // The next case shares the object, so a sum left over would show in its text.
    statistics.Reset();
  }
}

}  // namespace
}  // namespace rezaz
