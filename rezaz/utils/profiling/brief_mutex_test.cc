/*
 * Puts BriefMutex under contention from eight threads, to check that it excludes and that its
 * waiters sleep.
 */
#include "rezaz/utils/profiling/brief_mutex.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <latch>
#include <thread>
#include <vector>

#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

constexpr int kThreads = 8;

TEST(BriefMutexTest, LetsInOneAtATimeAlsoWhenHoldersLoseTheProcessor) {
  constexpr int kRounds = 10'000;
  BriefMutex mutex;
  int count = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < kRounds; ++round) {
        const MutexLock lock(mutex);
        // The increment is split into a read and a write, at times with a sleep between them, so a
        // second thread inside would lose counts.
        const int before = count;
        if (round % 1000 == 0) SleepFor(Microseconds(100));
        count = before + 1;
      }
    });
  }
  threads.clear();
  EXPECT_EQ(count, kThreads * kRounds);
}

// Real-time waiters that kept looking would take the processor from the holder.
TEST(BriefMutexTest, WaitersSleepThroughALongSection) {
  BriefMutex mutex;
  std::latch started(kThreads);
  std::vector<std::jthread> waiters;
  // Declared after `waiters`, so it unlocks before they are joined; the other order would
  // deadlock.
  const MutexLock long_section(mutex);
  for (int i = 0; i < kThreads; ++i) {
    waiters.emplace_back([&] {
      rusage before, after;
      const int64_t start_time = GetCurrentBootTimeNanos();
      getrusage(RUSAGE_THREAD, &before);
      started.count_down();
      const MutexLock lock(mutex);
      getrusage(RUSAGE_THREAD, &after);
      const Duration waited = Nanoseconds(GetCurrentBootTimeNanos() - start_time);
      // For a wait of 300 ms this allows about 150 switches, while sleeps of at most 10 ms need
      // about 30.
      EXPECT_LT(after.ru_nvcsw - before.ru_nvcsw, waited / Milliseconds(2));
      EXPECT_LT(absl::DurationFromTimeval(after.ru_utime) - absl::DurationFromTimeval(before.ru_utime), waited / 10);
    });
  }
  started.wait();
  SleepFor(Milliseconds(300));
}

}  // namespace
}  // namespace rezaz
