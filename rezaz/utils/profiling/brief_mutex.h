#pragma once

#include <atomic>

namespace rezaz {

// A mutex for sections of some tens of nanoseconds that every worker of a graph enters several times for each node.
// There a call into the kernel to wake a waiter would cost more than all the sections together, so unlocking is a plain
// store and nobody is woken: a waiter tries for a while, then naps between its tries, which also lets a holder of lower
// priority finish. Not fair, and not for waiting on purpose.
class BriefMutex {
 public:
  void lock() {
    if (!try_lock()) LockContested();
  }
  bool try_lock() { return !locked_.exchange(true, std::memory_order_acquire); }
  void unlock() { locked_.store(false, std::memory_order_release); }

 private:
  void LockContested();

  std::atomic<bool> locked_ = false;
};

}  // namespace rezaz
