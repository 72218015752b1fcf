// A first-in first-out queue between threads. Waiting and taking are separate steps, so that a consumer may
// wake up and leave the item to another, whom it must then wake.
#pragma once

#include <cstddef>
#include <deque>
#include <limits>
#include <utility>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {

template <typename T>
class BlockingQueue {
 public:
  explicit BlockingQueue(size_t capacity = std::numeric_limits<size_t>::max()) : capacity_(capacity) {}

  // Waits while the queue is full.
  void Push(T item) {
    MutexLock lock(mutex_);
    while (items_.size() >= capacity_) not_full_.Wait(mutex_);
    items_.push_back(std::move(item));
    not_empty_.Signal();
  }

  // False when the queue is stopped and empty, so stopping drains it.
  bool WaitForItem() {
    MutexLock lock(mutex_);
    while (!stopped_ && items_.empty()) not_empty_.Wait(mutex_);
    return !items_.empty();
  }

  void WakeAnother() { not_empty_.Signal(); }

  bool TryPop(T* item) {
    MutexLock lock(mutex_);
    if (items_.empty()) return false;
    *item = std::move(items_.front());
    items_.pop_front();
    not_full_.Signal();
    return true;
  }

  void Stop() {
    MutexLock lock(mutex_);
    stopped_ = true;
    not_empty_.SignalAll();
  }

 private:
  const size_t capacity_;
  Mutex mutex_;
  CondVar not_empty_;
  CondVar not_full_;
  std::deque<T> items_ ABSL_GUARDED_BY(mutex_);
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
