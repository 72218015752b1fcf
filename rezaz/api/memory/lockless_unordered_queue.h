// Lets the threads of a graph leave small records for the performance analyzer without taking its locks.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {

// A fixed pool of records: any thread adds one without a lock, one thread at a time takes them out, newest first.
// T::kName names the records in logs.
template <typename T>
class LocklessUnorderedQueue {
 public:
  explicit LocklessUnorderedQueue(uint64_t capacity) : slots_(capacity) {
    CHECK_GT(capacity, 0u);
    CHECK_LT(capacity, kNoSlot);
    for (auto index = static_cast<uint32_t>(capacity); index > 0; --index) PushSlot(free_head_, index - 1);
  }
  ~LocklessUnorderedQueue() { Destroy(); }

  // When the queue is full, `flush` is called on this thread to make room. If that does not help, the record is lost.
  void Push(uint32_t camera_id, T record, absl::FunctionRef<void()> flush) {
    for (int attempt = 0; attempt < kMaxPushAttempts; ++attempt) {
      CHECK(!is_destroying_.load()) << "Pushing while the buffer is being destroyed";
      if (const uint32_t index = PopSlot(free_head_); index != kNoSlot) {
        slots_[index].record = std::move(record);
        ++size_;
        PushSlot(filled_head_, index);
        return;
      }
      LOG_EVERY_N_SEC(WARNING, 5) << "Lockless queue " << T::kName << " for camera " << camera_id << " is full with "
                                  << size() << " entries - dumping contents. " << "Please update its size.";
      const PerfTrace trace(5, [&] { return StrCat("CPA: Emergency queue flush for camera ", camera_id); });
      flush();
    }
    LOG(ERROR) << "Unable to free lockless queue " << T::kName;
  }

  // Fatal when the queue is empty.
  T Pop() {
    CHECK(!is_destroying_.load());
    return TakeRecord();
  }

  bool Empty() const { return TopOf(filled_head_) == kNoSlot; }
  uint64_t size() const { return size_; }

  // Drops what is left; it is fatal to push or pop afterwards.
  void Destroy() {
    is_destroying_ = true;
    while (!Empty()) TakeRecord();
  }

 private:
  static constexpr uint32_t kNoSlot = UINT32_MAX;
  static constexpr int kMaxPushAttempts = 5;

  struct Slot {
    std::atomic<uint32_t> next = kNoSlot;  // also read by threads that are about to lose the race for this slot
    std::optional<T> record;
  };

  // The head of a stack holds its top slot in the low half. The high half counts changes, which tells a slot that was
  // taken and put back from one that stayed.
  static uint32_t TopOf(uint64_t head) { return static_cast<uint32_t>(head); }
  static uint64_t WithTop(uint64_t head, uint32_t index) { return (((head >> 32) + 1) << 32) | index; }

  void PushSlot(std::atomic<uint64_t>& stack, uint32_t index) {
    uint64_t head = stack;
    do {
      slots_[index].next.store(TopOf(head), std::memory_order_relaxed);
    } while (!stack.compare_exchange_weak(head, WithTop(head, index)));
  }

  uint32_t PopSlot(std::atomic<uint64_t>& stack) {
    uint64_t head = stack;
    while (TopOf(head) != kNoSlot) {
      const uint32_t next = slots_[TopOf(head)].next.load(std::memory_order_relaxed);
      if (stack.compare_exchange_weak(head, WithTop(head, next))) break;
    }
    return TopOf(head);
  }

  T TakeRecord() {
    const uint32_t pop_slot = PopSlot(filled_head_);
    CHECK(pop_slot != kNoSlot) << "No more elements to pop in lockless queue";
    --size_;
    T record = *std::exchange(slots_[pop_slot].record, std::nullopt);
    PushSlot(free_head_, pop_slot);
    return record;
  }

  std::vector<Slot> slots_;
  std::atomic<uint64_t> free_head_ = kNoSlot;
  std::atomic<uint64_t> filled_head_ = kNoSlot;
  std::atomic<uint64_t> size_ = 0;
  std::atomic<bool> is_destroying_ = false;
};

}  // namespace rezaz
