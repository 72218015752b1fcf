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
  constexpr int64_t kWorkNs = 100'000'000;
  const int64_t start_cpu_time = ThreadCpuTime();
  const ThreadUsage at_start = UsageNow();
  // Reading the thread's clock brings the kernel's count up to date, which otherwise happens at its ticks only.
  while (ThreadCpuTime() < start_cpu_time + kWorkNs) {
    for (int i = 0; i < 500'000; ++i) UsageNow();
  }
  const int64_t cpu_time = ThreadCpuTime() - start_cpu_time;
  const ThreadUsage before_sleep = UsageNow();
  const ThreadUsage work = before_sleep - at_start;
  EXPECT_NEAR(work.user_time + work.system_time, cpu_time, cpu_time / 4);

  SleepFor(Nanoseconds(kWorkNs));
  const ThreadUsage sleep = UsageNow() - before_sleep;
  EXPECT_GE(sleep.voluntary_switches, 1);
  EXPECT_LT(sleep.user_time + sleep.system_time, kWorkNs / 2);
}

}  // namespace
}  // namespace rezaz
