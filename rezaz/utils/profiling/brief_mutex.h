#pragma once

#include <atomic>
#include <cstdint>

namespace rezaz {

// A mutex for sections of some tens of nanoseconds that every worker of a graph enters several times for each node.
// Unlocking is a plain store, which halves what std::mutex costs there. A waiter tries for a few microseconds and then
// sleeps until it is woken, so a holder that was preempted, or is writing a report, loses no processor time to waiters
// of higher priority. Like std::mutex it is not fair and lends no priority; unlike it, it must not be destroyed before
// every unlock() has returned.
class BriefMutex {
 public:
  void lock() {
    if (!try_lock()) LockContested();
  }
  bool try_lock() { return !locked_.exchange(true, std::memory_order_acquire); }
  void unlock() {
    locked_.store(false, std::memory_order_release);
    std::atomic_signal_fence(std::memory_order_seq_cst);  // binds only the compiler; see LockContested
    if (has_sleepers_.load(std::memory_order_relaxed) != 0) WakeSleepers();
  }

 private:
  void LockContested();
  bool TryLockFor(int64_t duration_ns);
  void WakeSleepers();

  std::atomic<bool> locked_ = false;
  std::atomic<uint32_t> has_sleepers_ = 0;  // 0 or 1; the word that they sleep on
};

}  // namespace rezaz
