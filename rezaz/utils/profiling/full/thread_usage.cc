#include "rezaz/utils/profiling/full/thread_usage.h"

#include <sys/resource.h>

namespace rezaz {
namespace {

constexpr int64_t kValidForNs = 10'000;

int64_t ToNanoseconds(const timeval& time) { return time.tv_sec * int64_t{1'000'000'000} + time.tv_usec * 1000; }

}  // namespace

ThreadUsage operator-(const ThreadUsage& a, const ThreadUsage& b) {
  return {a.user_time - b.user_time, a.system_time - b.system_time, a.voluntary_switches - b.voluntary_switches,
          a.involuntary_switches - b.involuntary_switches};
}

ThreadUsage GetThreadUsage(int64_t now) {
  thread_local ThreadUsage usage;
  thread_local int64_t valid_until = 0;
  if (rusage counted; now >= valid_until && getrusage(RUSAGE_THREAD, &counted) == 0) {
    usage = {ToNanoseconds(counted.ru_utime), ToNanoseconds(counted.ru_stime), counted.ru_nvcsw, counted.ru_nivcsw};
    valid_until = now + kValidForNs;
  }
  return usage;
}

}  // namespace rezaz
