#include "rezaz/api/memory/memory_metrics_tracker.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(MemoryMetricsTrackerTest, SamplesWhenMadeAndAtEachFetch) {
  const auto tracker = MemoryMetricsTracker::Make();
  const auto log = tracker->FetchMemoryMetricLogs();
  ASSERT_EQ(log.size(), 2U);
  EXPECT_GT(log[1].rss_kb, 0U);
  EXPECT_EQ(tracker->FetchMemoryMetricLogs().size(), 1U);
}

}  // namespace
}  // namespace rezaz
