/*
 * Reads the boot clock as one count of nanoseconds and turns durations into the int that poll()
 * takes.
 */
#include "rezaz/api/time/time.h"

#include <algorithm>
#include <ctime>
#include <limits>

namespace rezaz {

int64_t GetCurrentBootTimeNanos() {
  constexpr int64_t kNanosPerSecond = 1'000'000'000;
  timespec now{};
  clock_gettime(CLOCK_BOOTTIME, &now);
  return now.tv_sec * kNanosPerSecond + now.tv_nsec;
}

int ToUnixPollTimeout(Duration timeout) {
  if (timeout == InfiniteDuration()) return -1;
  // Rounding up keeps 1 ns from becoming 0, with which poll() would not wait at all.
  const int64_t milliseconds = ToInt64Milliseconds(absl::Ceil(timeout, Milliseconds(1)));
  return static_cast<int>(std::clamp<int64_t>(milliseconds, 0, std::numeric_limits<int>::max()));
}

}  // namespace rezaz
