// A first-in first-out queue between threads. Waiting and taking are separate steps, so that a consumer may
// wake up and leave the item to another.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <limits>
#include <mutex>
#include <utility>

namespace rezaz {

template <typename T>
class BlockingQueue {
 public:
  explicit BlockingQueue(size_t capacity = std::numeric_limits<size_t>::max()) : capacity_(capacity) {}

  // Waits while the queue is full.
  void Push(T item) {
    std::unique_lock lock(mutex_);
    not_full_.wait(lock, [this] { return items_.size() < capacity_; });
    items_.push_back(std::move(item));
    not_empty_.notify_one();
  }

  // False when the queue is stopped and empty, so stopping drains it.
  bool WaitForItem() {
    std::unique_lock lock(mutex_);
    if (!items_.empty()) return true;
    not_empty_.wait(lock, [this] { return stopped_ || !items_.empty(); });
    if (items_.empty()) return false;
    not_empty_.notify_one();  // in case this consumer leaves the item
    return true;
  }

  bool TryPop(T* item) {
    std::lock_guard lock(mutex_);
    if (items_.empty()) return false;
    *item = std::move(items_.front());
    items_.pop_front();
    not_full_.notify_one();
    return true;
  }

  void Stop() {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    not_empty_.notify_all();
  }

 private:
  const size_t capacity_;
  std::mutex mutex_;  // guards items_ and stopped_
  std::condition_variable not_empty_;
  std::condition_variable not_full_;
  std::deque<T> items_;
  bool stopped_ = false;
};

}  // namespace rezaz
