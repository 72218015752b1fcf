// Bounded histories that drop their oldest entry when they are full. RingBuffer and FixedRingBuffer take no
// lock; SampleRingBuffer is thread-safe and is searched by time.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// The capacity is chosen at run time. Storage is allocated once, and elements never move.
template <typename T>
class RingBuffer {
 public:
  // Goes from the oldest element to the newest.
  template <typename Ring, typename Element>
  class BasicIterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = T;
    using difference_type = std::ptrdiff_t;
    using pointer = Element*;
    using reference = Element&;

    BasicIterator() = default;
    BasicIterator(Ring* ring, size_t position) : ring_(ring), position_(position) {}

    Element& operator*() const { return *ring_->Slot(position_); }
    Element* operator->() const { return ring_->Slot(position_); }
    BasicIterator& operator++() {
      ++position_;
      return *this;
    }
    BasicIterator operator++(int) { return {ring_, position_++}; }
    bool operator==(const BasicIterator& other) const { return position_ == other.position_; }

   private:
    Ring* ring_ = nullptr;
    size_t position_ = 0;
  };
  using Iterator = BasicIterator<RingBuffer, T>;
  using ConstIterator = BasicIterator<const RingBuffer, const T>;

  // A capacity of 0 is raised to 1.
  explicit RingBuffer(int32_t capacity) : capacity_(std::max(capacity, 1)) {
    CHECK_GE(capacity, 0);
    storage_ = std::allocator<T>().allocate(capacity_);
  }
  RingBuffer(RingBuffer&& other) noexcept
      : capacity_(other.capacity_),
        storage_(std::exchange(other.storage_, nullptr)),
        head_(other.head_),
        size_(std::exchange(other.size_, 0)) {}
  ~RingBuffer() {
    Clear();
    if (storage_ != nullptr) std::allocator<T>().deallocate(storage_, capacity_);
  }

  // Returns a fresh newest element for the caller to fill. When it takes the place of the oldest, a type
  // with a Reset() is reused through that, so that it can keep its allocations.
  T& Push() {
    if (size_ < capacity_) return *std::construct_at(Slot(size_++));
    T* reused = Slot(0);
    if (++head_ == capacity_) head_ = 0;
    if constexpr (requires { reused->Reset(); }) {
      reused->Reset();
      return *reused;
    } else {
      std::destroy_at(reused);
      return *std::construct_at(reused);
    }
  }

  // Position 0 is the oldest; `i` is below size().
  T& At(int32_t i) { return const_cast<T&>(std::as_const(*this).At(i)); }
  const T& At(int32_t i) const {
    CHECK_GE(i, 0);
    return *Slot(i);
  }

  void Clear() {
    for (T& element : *this) std::destroy_at(&element);
    head_ = 0;
    size_ = 0;
  }

  bool empty() const { return size_ == 0; }
  size_t size() const { return size_; }
  size_t capacity() const { return capacity_; }

  Iterator begin() { return {this, 0}; }
  Iterator end() { return {this, size_}; }
  ConstIterator begin() const { return {this, 0}; }
  ConstIterator end() const { return {this, size_}; }

 private:
  T* Slot(size_t position) const {
    // The usual positions do without a division.
    const size_t index = head_ + (position < capacity_ ? position : position % capacity_);
    return storage_ + (index < capacity_ ? index : index - capacity_);
  }

  size_t capacity_;
  T* storage_ = nullptr;  // owned; only the size_ slots from head_ on hold elements
  size_t head_ = 0;
  size_t size_ = 0;
};

// The capacity is part of the type, and the entries lie inside the object. An index names a slot, not a
// position: the oldest entry is at first_index(), the newest just before next_index().
template <typename T, uint32_t kBufferSize>
class FixedRingBuffer {
 public:
  static uint32_t Next(uint32_t i) {
    CHECK_LT(i, kBufferSize);
    return (i + 1) % kBufferSize;
  }

  // The steps forward from one slot to another; 0 from a slot to itself.
  static uint32_t Distance(uint32_t start_index, uint32_t end_index) {
    CHECK_LT(start_index, kBufferSize);
    CHECK_LT(end_index, kBufferSize);
    return (end_index + kBufferSize - start_index) % kBufferSize;
  }

  void Push(T value) {
    buffer_[next_index_] = std::move(value);
    const uint32_t next = Next(next_index_);
    first_index_ = Full() ? next : first_index_.value_or(0);
    next_index_ = next;
  }

  // These three need an entry.
  T& Front() { return const_cast<T&>(std::as_const(*this).Front()); }
  const T& Front() const {
    CHECK(!Empty());
    return buffer_[*first_index_];
  }
  T PopFront() {
    T value = std::move(Front());
    first_index_ = Next(*first_index_);
    if (first_index_ == next_index_) {
      first_index_.reset();
      next_index_ = 0;
    }
    return value;
  }

  bool Empty() const { return !first_index_.has_value(); }
  bool Full() const { return first_index_ == next_index_; }
  uint32_t Size() const { return Full() ? kBufferSize : Distance(first_index_.value_or(0), next_index_); }

  T& At(uint32_t i) { return const_cast<T&>(std::as_const(*this).At(i)); }
  const T& At(uint32_t i) const {
    CHECK_LT(i, kBufferSize);
    return buffer_[i];
  }

  // By position: 0 is the oldest entry, Size() - 1 the newest.
  const T& FromOldest(uint32_t position) const { return buffer_[(first_index_.value_or(0) + position) % kBufferSize]; }

  uint32_t next_index() const { return next_index_; }
  std::optional<uint32_t> first_index() const { return first_index_; }

 private:
  std::array<T, kBufferSize> buffer_{};
  uint32_t next_index_ = 0;  // 0 whenever the buffer is empty
  std::optional<uint32_t> first_index_;
};

// The latest samples of a sensor, pushed in time order, with queries that can wait for their data.
// Intervals include both ends, and results are oldest first.
template <typename T, uint32_t kBufferSize>
class SampleRingBuffer {
 public:
  using Samples = std::unique_ptr<std::vector<T>>;

  // `transform`, which may be empty, turns each pushed batch into what is stored. The interval is the
  // nominal time between two samples.
  SampleRingBuffer(std::function<int64_t(const T&)> get_timestamp_ns,
                   std::function<std::vector<T>(std::vector<T>)> transform, int64_t data_sample_interval_ns)
      : get_timestamp_ns_(std::move(get_timestamp_ns)),
        transform_(std::move(transform)),
        data_sample_interval_(data_sample_interval_ns) {
    CHECK(data_sample_interval_ > 0) << "Data sample interval must be positive";
  }

  // Also completes the retrievals that waited for these samples.
  void PushBack(const std::vector<T>& samples) {
    {
      MutexLock lock(data_mutex_);
      if (transform_) {
        Append(transform_(samples));
      } else {
        Append(samples);
      }
    }
    ProcessPendingRetrievals();
  }

  int Size() const {
    MutexLock lock(data_mutex_);
    return static_cast<int>(entries_.Size());
  }

  // What there is now.
  std::vector<T> RetrieveInterval(int64_t start, int64_t end) const {
    MutexLock lock(data_mutex_);
    if (entries_.Empty()) return {};
    CHECK_LE(start, end);
    return Copy(CountLeading([start](int64_t time) { return time < start; }),
                CountLeading([end](int64_t time) { return time <= end; }));
  }

  std::vector<T> RetrieveLastN(int n) const {
    MutexLock lock(data_mutex_);
    const auto size = static_cast<int>(entries_.Size());
    return Copy(size - std::clamp(n, 0, size), size);
  }

  // The samples, when no further one is due within the interval. Otherwise null, and `done`, if given, gets
  // them later on the pushing or flushing thread; it must not start or flush retrievals of this buffer.
  StatusOr<Samples> RetrieveAsync(int64_t start_ns, int64_t end_ns, std::function<void(Samples)> done) {
    if (start_ns > end_ns) return FailedPreconditionError("Invalid temporal interval");
    if (IsCompleteUpTo(end_ns)) return RetrieveOwned(start_ns, end_ns);
    if (!done) return Samples();
    MutexLock lock(pending_mutex_);
    // The missing samples may have been pushed meanwhile, and may be the last for a long time.
    if (IsCompleteUpTo(end_ns)) return RetrieveOwned(start_ns, end_ns);
    pending_by_end_.emplace(end_ns, PendingRetrieval{start_ns, std::move(done)});
    return Samples();
  }

  // Completes the retrievals whose data is all there, earliest end first.
  void ProcessPendingRetrievals() {
    CompleteWhile([this](int64_t end_ns) { return IsCompleteUpTo(end_ns); });
  }

  // Completes the retrievals that end at or before the cut-off with what there is; returns their number.
  int FlushExpiredRetrievals(int64_t cut_off_ns) {
    return CompleteWhile([cut_off_ns](int64_t end_ns) { return end_ns <= cut_off_ns; });
  }

  void FlushAllRetrievals() { FlushExpiredRetrievals(std::numeric_limits<int64_t>::max()); }

 private:
  struct PendingRetrieval {
    int64_t start_ns;
    std::function<void(Samples)> done;
  };

  void Append(const std::vector<T>& samples) ABSL_EXCLUSIVE_LOCKS_REQUIRED(data_mutex_) {
    if (samples.empty()) LOG(WARNING) << "Pushback called with num_entries: 0";
    for (const T& sample : samples) entries_.Push(sample);
  }

  Samples RetrieveOwned(int64_t start, int64_t end) const {
    return std::make_unique<std::vector<T>>(RetrieveInterval(start, end));
  }

  bool IsCompleteUpTo(int64_t end_ns) const {
    MutexLock lock(data_mutex_);
    if (entries_.Empty()) return false;
    return end_ns < get_timestamp_ns_(entries_.FromOldest(entries_.Size() - 1)) + data_sample_interval_;
  }

  template <typename Predicate>
  int CompleteWhile(Predicate is_due) {
    MutexLock lock(pending_mutex_);
    int count = 0;
    for (; !pending_by_end_.empty() && is_due(pending_by_end_.begin()->first); ++count) {
      const auto node = pending_by_end_.extract(pending_by_end_.begin());
      node.mapped().done(RetrieveOwned(node.mapped().start_ns, node.key()));
    }
    return count;
  }

  // How many of the oldest entries have a timestamp that is `early`.
  template <typename Predicate>
  uint32_t CountLeading(Predicate early) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(data_mutex_) {
    uint32_t low = 0;
    uint32_t high = entries_.Size();
    while (low < high) {
      const uint32_t middle = (low + high) / 2;
      if (early(get_timestamp_ns_(entries_.FromOldest(middle)))) {
        low = middle + 1;
      } else {
        high = middle;
      }
    }
    return low;
  }

  std::vector<T> Copy(uint32_t first, uint32_t end) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(data_mutex_) {
    std::vector<T> samples;
    if (first < end) samples.reserve(end - first);
    for (uint32_t position = first; position < end; ++position) samples.push_back(entries_.FromOldest(position));
    return samples;
  }

  const std::function<int64_t(const T&)> get_timestamp_ns_;
  const std::function<std::vector<T>(std::vector<T>)> transform_;
  const int64_t data_sample_interval_;

  Mutex pending_mutex_;  // also held for completions; taken before data_mutex_
  std::multimap<int64_t, PendingRetrieval> pending_by_end_ ABSL_GUARDED_BY(pending_mutex_);

  mutable Mutex data_mutex_;
  FixedRingBuffer<T, kBufferSize> entries_ ABSL_GUARDED_BY(data_mutex_);
};

}  // namespace rezaz
