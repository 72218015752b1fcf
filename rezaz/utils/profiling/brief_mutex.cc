#include "rezaz/utils/profiling/brief_mutex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <ctime>

#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

constexpr int64_t kPatienceNs = 4'000;
constexpr int64_t kStoreDelayNs = 1'000;  // ample for one processor's store to reach the others
constexpr timespec kLongestSleep = {.tv_sec = 0, .tv_nsec = 10'000'000};

}  // namespace

// The holder's processor may read has_sleepers_ before its store to locked_ shows, and so miss a waiter that comes just
// then. That waiter sees the store in its second try. No architecture promises how soon, hence the limit on the sleep.
void BriefMutex::LockContested() {
  while (!TryLockFor(kPatienceNs)) {
    has_sleepers_ = 1;
    if (TryLockFor(kStoreDelayNs)) return;
    syscall(SYS_futex, &has_sleepers_, FUTEX_WAIT_PRIVATE, 1, &kLongestSleep);
  }
}

bool BriefMutex::TryLockFor(int64_t duration_ns) {
  const int64_t deadline = GetCurrentBootTimeNanos() + duration_ns;
  for (bool is_last_try = false; !is_last_try;) {
    is_last_try = GetCurrentBootTimeNanos() >= deadline;
    if (!locked_.load(std::memory_order_relaxed) && try_lock()) return true;
  }
  return false;
}

void BriefMutex::WakeSleepers() {
  if (has_sleepers_.exchange(0) != 0) syscall(SYS_futex, &has_sleepers_, FUTEX_WAKE_PRIVATE, INT_MAX);
}

}  // namespace rezaz
