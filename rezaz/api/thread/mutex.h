// The standard mutex, lock and condition variable, annotated so that the compiler checks what a lock guards.
//
//   Mutex mutex_;
//   CondVar changed_;
//   int pending_ ABSL_GUARDED_BY(mutex_) = 0;
//   void RetireLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
//
//   MutexLock lock(mutex_);
//   while (pending_ > 0) changed_.Wait(mutex_);
//
// The compiler looks at a lambda by itself: one that runs under the lock begins with mutex_.AssertHeld().
#pragma once

#include <absl/base/thread_annotations.h>

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "rezaz/api/time/time.h"

namespace rezaz {

class ABSL_LOCKABLE Mutex {
 public:
  // Tells the compiler; costs and checks nothing.
  void AssertHeld() const ABSL_ASSERT_EXCLUSIVE_LOCK() {}

  // For the lock classes, the standard's among them.
  void lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() { mutex_.lock(); }
  void unlock() ABSL_UNLOCK_FUNCTION() { mutex_.unlock(); }
  bool try_lock() ABSL_EXCLUSIVE_TRYLOCK_FUNCTION(true) { return mutex_.try_lock(); }

 private:
  friend class CondVar;

  std::mutex mutex_;
};

class ABSL_SCOPED_LOCKABLE MutexLock {
 public:
  [[nodiscard]] explicit MutexLock(Mutex& mutex) ABSL_EXCLUSIVE_LOCK_FUNCTION(mutex) : mutex_(mutex) { mutex_.lock(); }
  ~MutexLock() ABSL_UNLOCK_FUNCTION() { mutex_.unlock(); }
  MutexLock(const MutexLock&) = delete;
  MutexLock& operator=(const MutexLock&) = delete;

 private:
  Mutex& mutex_;
};

// Any wait may end without a signal.
class CondVar {
 public:
  void Wait(Mutex& mutex) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    Adopted held(mutex);
    condition_.wait(held.lock);
  }

  // Until `done()`, which runs under the lock; false when the time ran out first.
  template <typename Predicate>
  bool WaitFor(Mutex& mutex, Duration timeout, Predicate done) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    Adopted held(mutex);
    if (timeout < kLongestTimeout) return condition_.wait_for(held.lock, ToChronoNanoseconds(timeout), done);
    condition_.wait(held.lock, done);
    return true;
  }

  // False when the deadline has passed.
  bool WaitUntil(Mutex& mutex, std::chrono::steady_clock::time_point deadline) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    Adopted held(mutex);
    return condition_.wait_until(held.lock, deadline) == std::cv_status::no_timeout;
  }

  void Signal() { condition_.notify_one(); }
  void SignalAll() { condition_.notify_all(); }

 private:
  static constexpr Duration kLongestTimeout = Hours(24 * 365);  // a longer one could overflow the clock

  // Lends a mutex that its holder keeps.
  struct Adopted {
    explicit Adopted(Mutex& mutex) : lock(mutex.mutex_, std::adopt_lock) {}
    ~Adopted() { lock.release(); }
    std::unique_lock<std::mutex> lock;
  };

  std::condition_variable condition_;
};

}  // namespace rezaz
