// Holds what the performance analyzers keep for each camera, which they look up on every event that they record.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// A fixed number of objects, each made when it is first asked for and found without a lock from then on. The elements
// themselves are not protected.
template <typename T, typename IndexType = uint8_t>
class ThreadSafeWriteOnceArray {
 public:
  explicit ThreadSafeWriteOnceArray(IndexType size) : size_(size), entries_(size), elements_(size) {}

  // Never null; a missing element is made as T(args...). It stays where it is until Clear.
  template <typename... Args>
  T* Get(IndexType index, const Args&... args) {
    CHECK(index >= IndexType(0) && index < size_);
    if (T* element = entries_[index]) return element;
    MutexLock lock(mutex_);
    if (elements_[index] == nullptr) {
      elements_[index] = std::make_unique<T>(args...);
      entries_[index] = elements_[index].get();
      ++created_count_;
    }
    return elements_[index].get();
  }

  size_t created_count() const { return created_count_; }

  // Calls visit(index, element) for the elements that exist, by ascending index.
  template <typename Visit>
  void ForEach(const Visit& visit) {
    for (IndexType index = 0; index < size_; ++index) {
      if (T* element = entries_[index]) visit(index, *element);
    }
  }

  // Nobody may be using an element.
  void Clear() {
    MutexLock lock(mutex_);
    for (std::atomic<T*>& entry : entries_) entry = nullptr;
    for (std::unique_ptr<T>& element : elements_) element.reset();
    created_count_ = 0;
  }

 private:
  const IndexType size_;
  std::vector<std::atomic<T*>> entries_;  // the elements, published when they are complete
  std::atomic<size_t> created_count_ = 0;

  Mutex mutex_;
  std::vector<std::unique_ptr<T>> elements_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
