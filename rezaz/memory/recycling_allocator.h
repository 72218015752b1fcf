// Keeps released allocations and hands them out again to requests with an equal spec, so that a node that needs one
// buffer a frame costs its parent nothing. Requests for framework buffers pass through.
//
//   ASSIGN_OR_RETURN(auto allocator, RecyclingAllocator::Create("ltm", graph_allocator, ItemQuota{10}));
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/memory/allocation_quota.h"
#include "rezaz/memory/allocation_registry.h"
#include "rezaz/memory/cache_lifetime.h"

namespace rezaz {

class RecyclingAllocator : public Allocator {
  struct Options;

 public:
  struct Stats : public Printable {
    uint32_t hits = 0;
    uint32_t misses = 0;
    uint32_t evictions = 0;
    uint64_t currently_cached_bytes = 0;
    int32_t currently_cached_items = 0;
    uint64_t currently_allocated_bytes = 0;
    int32_t currently_allocated_items = 0;

    std::string DebugStr() const override;
  };

  // caching_quota: when it is reached, the spec that came back longest ago gives up an allocation.
  // clear_proxy_option: cleanups added to a buffer run when it comes back, not when it is freed.
  // preallocation_count: allocations that Preallocate makes of each spec.
  // cache_time_to_live: how often a spec's surplus shrinks by one; max_fps turns it into frames.
  // size_alignment: from 2 on, requests of equal rounded size and flags share allocations.
  static StatusOr<std::shared_ptr<RecyclingAllocator>> Create(std::string_view name, std::shared_ptr<Allocator> parent,
                                                              AllocationQuota caching_quota,
                                                              bool clear_proxy_option = false,
                                                              int32_t preallocation_count = 0,
                                                              Duration cache_time_to_live = InfiniteDuration(),
                                                              float max_fps = 1.0f, int32_t size_alignment = 0);
  RecyclingAllocator(std::string_view name, std::shared_ptr<Allocator> parent, const Options& options);
  // Fatal while an allocation is out.
  ~RecyclingAllocator() override;

  // Memory that is reused keeps its content; its fences are pending again.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  // One more from the parent, whatever the quota. It is kept under `spec` as given, without rounding.
  Status AddToCache(const AllocationSpec& spec, const AllocationLogMetadata& metadata);
  Status Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata) override;
  Status Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata,
                     int32_t count) override;

  // Empties the cache; what is out now goes to the parent when it comes back.
  void Flush() override;

  Stats GetStats() const;
  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return name_; }
  std::string DebugStr() const override;

 private:
  struct Options {
    AllocationQuota caching_quota;
    bool clear_proxy_option;
    int32_t preallocation_count;
    int64_t time_to_live_frames;  // 0: for ever
    int32_t size_alignment;
  };
  struct CacheSlot {
    CacheLifetime lifetime;
    std::vector<Allocation> entries = {};  // last in, first out
    uint64_t last_insertion = 0;
  };
  struct ReturnRecord;
  class DroppedAllocations;

  StatusOr<AllocationSpec> MakeKey(const AllocationSpec& spec) const;
  std::optional<Allocation> TakeFromCache(const AllocationSpec& key, const AllocationLogMetadata& metadata);
  void Return(ReturnRecord& record);
  void DropAll(std::string caller, std::string_view reason);

  bool MakeRoom(uint64_t bytes, const AllocationLogMetadata& metadata, DroppedAllocations& dropped)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void EvictOne(const AllocationLogMetadata& metadata, DroppedAllocations& dropped)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Insert(const AllocationSpec& key, Allocation allocation, const AllocationLogMetadata& metadata,
              AllocationTracker::Event event, DroppedAllocations& dropped) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Allocation Pop(const AllocationSpec& key, CacheSlot& slot, const AllocationLogMetadata& metadata,
                 AllocationTracker::Event event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::string name_;
  const std::shared_ptr<Allocator> parent_;
  const Options options_;
  AllocationRegistry registry_;

  mutable Mutex mutex_;  // not held while the parent or a fence listener runs
  Stats stats_ ABSL_GUARDED_BY(mutex_);
  uint32_t deferred_framework_allocations_ ABSL_GUARDED_BY(mutex_) = 0;
  // A slot stays until a flush, also empty.
  absl::flat_hash_map<AllocationSpec, CacheSlot> available_allocations_ ABSL_GUARDED_BY(mutex_);
  uint64_t insertions_ ABSL_GUARDED_BY(mutex_) = 0;
  uint64_t generation_ ABSL_GUARDED_BY(mutex_) = 0;  // counts flushes
};

}  // namespace rezaz
