#include "rezaz/utils/profiling/full/thread_usage.h"

#include <gtest/gtest.h>

#include <ctime>

#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

ThreadUsage UsageNow() { return GetThreadUsage(GetCurrentBootTimeNanos()); }

int64_t ThreadCpuTime() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return ToInt64Nanoseconds(absl::DurationFromTimespec(time));
}

TEST(ThreadUsageTest, EstimatesAddUpToTheKernelsCountAndSleepIsNotInIt) {
  constexpr int64_t kWorkNs = 50'000'000;
  const ThreadUsage at_start = UsageNow();
  for (const int64_t end = ThreadCpuTime() + kWorkNs; ThreadCpuTime() < end;) {
    for (int i = 0; i < 1000; ++i) UsageNow();
  }
  const ThreadUsage before_sleep = UsageNow();
  const ThreadUsage work = before_sleep - at_start;
  EXPECT_NEAR(work.user_time + work.system_time, kWorkNs, kWorkNs / 2);

  SleepFor(Nanoseconds(kWorkNs));
  const ThreadUsage sleep = UsageNow() - before_sleep;
  EXPECT_GE(sleep.voluntary_switches, 1);
  EXPECT_LT(sleep.user_time + sleep.system_time, kWorkNs / 2);
}

}  // namespace
}  // namespace rezaz
