/*
 * Overfills a tracker by one entry, then checks what is left and that fetching empties it.
 */
#include "rezaz/api/memory/allocation_tracker.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(AllocationTrackerTest, KeepsTheNewestEntriesUntilTheyAreFetched) {
  AllocationTracker tracker("test");
  const std::vector<std::shared_ptr<Buffer>> buffers = {std::make_shared<VirtualBuffer>()};
  const AllocationSpec spec(FrameworkImageRequest{});
  // Logs 100,001 entries with times 0 to 100,000, so the entry of time 0 is pushed out and the
  // oldest one left has time 1.
  for (size_t time = 0; time <= AllocationTracker::kMaxLogEntries; ++time) {
    tracker.LogEvent(AllocationTracker::Event::kHandedOut, time, "name", "class", spec, buffers, {});
  }
  const auto log = tracker.FetchLogs();
  ASSERT_EQ(log.size(), AllocationTracker::kMaxLogEntries);
  EXPECT_EQ(log.front().time_ns, 1);
  EXPECT_EQ(log.front().flags, kAllocFramework);
  EXPECT_TRUE(tracker.FetchLogs().empty());
}

}  // namespace
}  // namespace rezaz
