#pragma once

#include <atomic>
#include <cstdint>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// A mutex for sections of some tens of nanoseconds that every worker of a graph enters several times for each node.
// Unlocking is a plain store, which halves what Mutex costs there. A waiter tries for a few microseconds and then
// sleeps until it is woken, so a holder that was preempted, or is writing a report, loses no processor time to waiters
// of higher priority. Like Mutex it is not fair and lends no priority; unlike it, it must not be destroyed before
// every unlock() has returned.
class ABSL_LOCKABLE BriefMutex {
 public:
  void lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() {
    if (!try_lock()) LockContested();
  }
  bool try_lock() ABSL_EXCLUSIVE_TRYLOCK_FUNCTION(true) { return !locked_.exchange(true, std::memory_order_acquire); }
  void unlock() ABSL_UNLOCK_FUNCTION() {
    locked_.store(false, std::memory_order_release);
    std::atomic_signal_fence(std::memory_order_seq_cst);  // binds only the compiler; see LockContested
    if (has_sleepers_.load(std::memory_order_relaxed) != 0) WakeSleepers();
  }

 private:
  void LockContested() ABSL_EXCLUSIVE_LOCK_FUNCTION();
  bool TryLockFor(int64_t duration_ns) ABSL_EXCLUSIVE_TRYLOCK_FUNCTION(true);
  void WakeSleepers();

  std::atomic<bool> locked_ = false;
  std::atomic<uint32_t> has_sleepers_ = 0;  // 0 or 1; the word that they sleep on
};

}  // namespace rezaz
