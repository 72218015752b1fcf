#include "rezaz/memory/malloc_tracker.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

// A thread goes on allocating while its own objects are destroyed, of which the next is one.
thread_local bool is_ending = false;
// What this thread allocated while another held the table.
thread_local struct PendingSizes {
  ~PendingSizes() { is_ending = true; }
  MallocTracker::SizeTable table;
} pending_sizes;
// The tables allocate, too.
thread_local bool is_inside_hook = false;

}  // namespace

MallocTracker& MallocTracker::GetInstance() {
  static MallocTracker tracker;
  return tracker;
}

MallocTracker::MallocTracker()
    : previous_malloc_hook_(std::exchange(android::malloc_hook, &MallocHook)),
      previous_free_hook_(std::exchange(android::free_hook, &FreeHook)) {}

MallocTracker::~MallocTracker() {
  android::malloc_hook = previous_malloc_hook_;
  android::free_hook = previous_free_hook_;
  if (const Status status = Stop(); !status.ok()) {
    LOG(ERROR) << "MallocTracker stopped with error status " << status;
  } else {
    LOG(INFO) << "MallocTracker stopped successfully";
  }
}

void MallocTracker::Start() {
  LOG(INFO) << "Starting malloc tracker";
  MutexLock lock(mutex_);
  Reset();
}

Status MallocTracker::Stop(const std::function<void(SizeTable)>& receiver) {
  uint32_t total, active, recorded;
  SizeTable sizes;
  {
    MutexLock lock(mutex_);
    total = total_count_;
    active = active_count_;
    recorded = recorded_count_;
    sizes = Reset();
  }
  // Both allocate, and the hook must not try a mutex that its own thread holds.
  LOG(INFO) << "Total allocation count: " << total << "; Active allocation count: " << active
            << "; recorded allocations: " << recorded << "; unique allocation sizes: " << sizes.size();
  if (receiver) receiver(std::move(sizes));
  return OkStatus();
}

MallocTracker::SizeTable MallocTracker::Reset() {
  total_count_ = active_count_ = recorded_count_ = 0;
  if (!is_ending) pending_sizes.table.clear();
  return std::exchange(size_table_, {});
}

void* MallocTracker::MallocHook(size_t size, const void* caller) {
  MallocTracker& tracker = GetInstance();
  if (is_inside_hook) return tracker.previous_malloc_hook_(size, caller);
  is_inside_hook = true;
  void* const block = tracker.previous_malloc_hook_(size, caller);
  tracker.RecordAllocation(static_cast<int32_t>(std::min<size_t>(size, INT32_MAX)));
  is_inside_hook = false;
  return block;
}

void MallocTracker::FreeHook(void* pointer, const void* caller) {
  MallocTracker& tracker = GetInstance();
  --tracker.active_count_;
  tracker.previous_free_hook_(pointer, caller);
}

void MallocTracker::RecordAllocation(int32_t size) {
  ++total_count_;
  ++active_count_;
  SizeTable last;
  SizeTable& pending = is_ending ? last : pending_sizes.table;
  ++pending[size];
  if (!mutex_.try_lock()) return;
  const MutexLock lock(mutex_, std::adopt_lock);
  for (const auto& [pending_size, count] : pending) {
    size_table_[pending_size] += count;
    recorded_count_ += count;
  }
  pending.clear();
}

}  // namespace rezaz
