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
#include <absl/time/time.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <shared_mutex>

namespace platform {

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

// Any number of readers or one writer: MutexLock writes, ReaderLock reads.
class ABSL_LOCKABLE SharedMutex {
 public:
  // Like Mutex::AssertHeld().
  void AssertHeld() const ABSL_ASSERT_EXCLUSIVE_LOCK() {}
  void AssertReaderHeld() const ABSL_ASSERT_SHARED_LOCK() {}

  void lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() { mutex_.lock(); }
  void unlock() ABSL_UNLOCK_FUNCTION() { mutex_.unlock(); }
  void lock_shared() ABSL_SHARED_LOCK_FUNCTION() { mutex_.lock_shared(); }
  void unlock_shared() ABSL_UNLOCK_FUNCTION() { mutex_.unlock_shared(); }

 private:
  std::shared_mutex mutex_;
};

// Holds any lockable class for its own lifetime, apart from a pause between unlock() and lock().
template <typename Lockable>
class ABSL_SCOPED_LOCKABLE MutexLock {
 public:
  [[nodiscard]] explicit MutexLock(Lockable& mutex) ABSL_EXCLUSIVE_LOCK_FUNCTION(mutex) : mutex_(mutex) { lock(); }
  // Takes over what try_lock() took.
  [[nodiscard]] MutexLock(Lockable& mutex, std::adopt_lock_t) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex)
      : mutex_(mutex), is_held_(true) {}
  ~MutexLock() ABSL_UNLOCK_FUNCTION() {
    if (is_held_) mutex_.unlock();
  }
  MutexLock(const MutexLock&) = delete;
  MutexLock& operator=(const MutexLock&) = delete;

  void lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() {
    mutex_.lock();
    is_held_ = true;
  }
  void unlock() ABSL_UNLOCK_FUNCTION() {
    is_held_ = false;
    mutex_.unlock();
  }

 private:
  Lockable& mutex_;
  bool is_held_ = false;
};

class ABSL_SCOPED_LOCKABLE ReaderLock {
 public:
  [[nodiscard]] explicit ReaderLock(SharedMutex& mutex) ABSL_SHARED_LOCK_FUNCTION(mutex) : mutex_(mutex) {
    mutex_.lock_shared();
  }
  ~ReaderLock() ABSL_UNLOCK_FUNCTION() {
    if (is_held_) mutex_.unlock_shared();
  }
  ReaderLock(const ReaderLock&) = delete;
  ReaderLock& operator=(const ReaderLock&) = delete;

  void unlock() ABSL_UNLOCK_FUNCTION() {
    is_held_ = false;
    mutex_.unlock_shared();
  }

 private:
  SharedMutex& mutex_;
  bool is_held_ = true;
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
  bool WaitFor(Mutex& mutex, absl::Duration timeout, Predicate done) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    Adopted held(mutex);
    if (timeout < kLongestTimeout) return condition_.wait_for(held.lock, absl::ToChronoNanoseconds(timeout), done);
    condition_.wait(held.lock, done);
    return true;
  }
  template <typename Predicate>
  bool WaitFor(Mutex& mutex, std::chrono::nanoseconds timeout, Predicate done) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    return WaitFor(mutex, absl::FromChrono(timeout), done);
  }

  // False when the deadline has passed.
  bool WaitUntil(Mutex& mutex, std::chrono::steady_clock::time_point deadline) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    Adopted held(mutex);
    return condition_.wait_until(held.lock, deadline) == std::cv_status::no_timeout;
  }

  void Signal() { condition_.notify_one(); }
  void SignalAll() { condition_.notify_all(); }

 private:
  static constexpr absl::Duration kLongestTimeout = absl::Hours(24 * 365);  // a longer one could overflow the clock

  // Lends a mutex that its holder keeps.
  struct Adopted {
    explicit Adopted(Mutex& mutex) : lock(mutex.mutex_, std::adopt_lock) {}
    ~Adopted() { lock.release(); }
    std::unique_lock<std::mutex> lock;
  };

  std::condition_variable condition_;
};

}  // namespace platform
