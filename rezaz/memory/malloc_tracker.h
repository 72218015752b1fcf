// Counts the heap allocations of the process by size while a graph runs, for the performance analyzer. It sees what the
// C library passes to its hooks.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>

#include "absl/container/flat_hash_map.h"
#include "platform/android/malloc.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Thread-safe.
class MallocTracker {
 public:
  using SizeTable = absl::flat_hash_map<int32_t, uint32_t>;  // requested size -> count

  static MallocTracker& GetInstance();
  ~MallocTracker();

  void Start();
  // Logs the totals and hands over the sizes seen since Start.
  Status Stop(const std::function<void(SizeTable)>& receiver = {});

 private:
  MallocTracker();  // installs the hooks

  static void* MallocHook(size_t size, const void* caller);
  static void FreeHook(void* pointer, const void* caller);
  void RecordAllocation(int32_t size);
  SizeTable Reset() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);  // gives the table as it was

  const android::MallocHook previous_malloc_hook_;
  const android::FreeHook previous_free_hook_;
  std::atomic<uint32_t> total_count_ = 0;
  std::atomic<uint32_t> active_count_ = 0;    // wraps when older blocks are freed
  std::atomic<uint32_t> recorded_count_ = 0;  // those that have reached the table
  Mutex mutex_;                               // the hooks only try it
  SizeTable size_table_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
