#include "rezaz/memory/malloc_tracker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using testing::Pair;

void AllocateAndFree(size_t size) { android::free_hook(android::malloc_hook(size, nullptr), nullptr); }

TEST(MallocTrackerTest, CountsBySizeFromStartToStop) {
  MallocTracker& tracker = MallocTracker::GetInstance();
  AllocateAndFree(8);
  tracker.Start();
  for (int i = 0; i < 10; ++i) AllocateAndFree(32);
  void* const kept = android::malloc_hook(64, nullptr);

  LogCapture log;
  MallocTracker::SizeTable sizes;
  EXPECT_OK(tracker.Stop([&](MallocTracker::SizeTable table) { sizes = std::move(table); }));
  EXPECT_THAT(sizes, testing::UnorderedElementsAre(Pair(32, 10), Pair(64, 1)));
  EXPECT_THAT(log.text(), testing::HasSubstr("count: 11; Active allocation count: 1; recorded allocations: 11"));
  android::free_hook(kept, nullptr);
}

// An allocation that finds the tracker busy is counted later; not in the next session, though.
TEST(MallocTrackerTest, CountsNothingFromBeforeTheStart) {
  const LogCapture quiet(android::base::FATAL);
  MallocTracker& tracker = MallocTracker::GetInstance();
  std::atomic<bool> done = false;
  std::vector<std::jthread> busy_threads;
  for (int i = 0; i < 2; ++i) {
    busy_threads.emplace_back([&] {
      while (!done) AllocateAndFree(8);
    });
  }
  for (int early_size = 100; early_size < 200; ++early_size) {
    AllocateAndFree(early_size);
    EXPECT_OK(tracker.Stop());
    std::thread([&] { tracker.Start(); }).join();
    AllocateAndFree(8);
    EXPECT_OK(tracker.Stop([&](const MallocTracker::SizeTable& sizes) { EXPECT_FALSE(sizes.contains(early_size)); }));
  }
  done = true;
}

// The objects of a thread may allocate as they are destroyed, after what the tracker keeps for the thread.
TEST(MallocTrackerTest, CountsTheLastAllocationsOfAThread) {
  struct LastObject {
    ~LastObject() { AllocateAndFree(32); }
  };
  MallocTracker& tracker = MallocTracker::GetInstance();
  tracker.Start();
  std::thread([] {
    thread_local LastObject last;
    AllocateAndFree(8);
  }).join();
  EXPECT_OK(tracker.Stop([](const MallocTracker::SizeTable& sizes) {
    EXPECT_THAT(sizes, testing::UnorderedElementsAre(Pair(8, 1), Pair(32, 1)));
  }));
}

}  // namespace
}  // namespace rezaz
