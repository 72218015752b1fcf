#include "rezaz/utils/profiling/full/thread_usage.h"

#include <sys/resource.h>

#include <algorithm>
#include <utility>

namespace rezaz {
namespace {

constexpr int64_t kShortestMeasuredNs = 20'000;
constexpr int64_t kLongestEstimateNs = 200'000;  // then the kernel is asked in any case

int64_t ToNanoseconds(const timeval& time) { return time.tv_sec * int64_t{1'000'000'000} + time.tv_usec * 1000; }

}  // namespace

ThreadUsage operator-(const ThreadUsage& a, const ThreadUsage& b) {
  return {a.user_time - b.user_time, a.system_time - b.system_time, a.voluntary_switches - b.voluntary_switches,
          a.involuntary_switches - b.involuntary_switches};
}

ThreadUsage GetThreadUsage(int64_t now) {
  thread_local struct {
    ThreadUsage usage;
    int64_t call_time = 0;
    int64_t kernel_call_time = 0;
    int64_t kernel_system_time = 0;
  } last;
  const int64_t elapsed = now - std::exchange(last.call_time, now);
  if (elapsed < kShortestMeasuredNs && now - last.kernel_call_time < kLongestEstimateNs) {
    last.usage.user_time += elapsed;
  } else if (rusage counted; getrusage(RUSAGE_THREAD, &counted) == 0) {
    // The kernel's times stand still between its ticks. What was estimated meanwhile must not count again after one.
    const int64_t system_time = ToNanoseconds(counted.ru_stime);
    const int64_t gain = std::max<int64_t>(
        ToNanoseconds(counted.ru_utime) + system_time - last.usage.user_time - last.usage.system_time, 0);
    const int64_t system_gain = std::min(gain, system_time - std::exchange(last.kernel_system_time, system_time));
    last.usage = {.user_time = last.usage.user_time + gain - system_gain,
                  .system_time = last.usage.system_time + system_gain,
                  .voluntary_switches = counted.ru_nvcsw,
                  .involuntary_switches = counted.ru_nivcsw};
    last.kernel_call_time = now;
  }
  return last.usage;
}

}  // namespace rezaz
