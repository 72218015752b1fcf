#include "rezaz/utils/profiling/brief_mutex.h"

#include "rezaz/api/time/time.h"

namespace rezaz {

void BriefMutex::LockContested() {
  constexpr int64_t kPatienceNs = 5'000;
  constexpr Duration kNap = Microseconds(50);
  const int64_t nap_time = GetCurrentBootTimeNanos() + kPatienceNs;
  while (locked_.load(std::memory_order_relaxed) || !try_lock()) {
    if (GetCurrentBootTimeNanos() >= nap_time) SleepFor(kNap);
  }
}

}  // namespace rezaz
