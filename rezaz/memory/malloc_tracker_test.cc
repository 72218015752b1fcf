#include "rezaz/memory/malloc_tracker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using testing::Pair;

TEST(MallocTrackerTest, CountsBySizeFromStartToStop) {
  MallocTracker& tracker = MallocTracker::GetInstance();
  android::free_hook(android::malloc_hook(8, nullptr), nullptr);
  tracker.Start();
  for (int i = 0; i < 10; ++i) android::free_hook(android::malloc_hook(32, nullptr), nullptr);
  void* const kept = android::malloc_hook(64, nullptr);

  LogCapture log;
  MallocTracker::SizeTable sizes;
  EXPECT_OK(tracker.Stop([&](MallocTracker::SizeTable table) { sizes = std::move(table); }));
  EXPECT_THAT(sizes, testing::UnorderedElementsAre(Pair(32, 10), Pair(64, 1)));
  EXPECT_THAT(log.text(), testing::HasSubstr("count: 11; Active allocation count: 1; recorded allocations: 11"));
  android::free_hook(kept, nullptr);
}

}  // namespace
}  // namespace rezaz
