// A fixed number of equal allocations, drawn from the parent once and handed out again and again; never more.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/memory/allocation_registry.h"

namespace rezaz {

struct PoolSpec {
  int32_t count = 0;                                   // allocations that the pool may hold
  std::optional<AllocationSpec> allocation_spec = {};  // none: the first request fixes it
  bool clear_proxy_option = false;  // cleanups added to a buffer run when it comes back, not when it is freed

  std::string DebugStr() const;
};

class PoolAllocator : public Allocator {
 public:
  // Draws the allocations now if their spec is known; when `lazy` only one, and the others when they are needed.
  static StatusOr<std::shared_ptr<PoolAllocator>> Create(std::string_view name, std::shared_ptr<Allocator> parent,
                                                         PoolSpec spec, const AllocationLogMetadata& metadata,
                                                         bool lazy = false);
  PoolAllocator(std::string_view name, std::shared_ptr<Allocator> parent, PoolSpec spec, bool lazy);
  // Fatal while an allocation is out.
  ~PoolAllocator() override;

  // FailedPrecondition for another spec than the pool's; ResourceExhausted, at once, when all allocations are out.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  // Fatal for more than one spec.
  using Allocator::Preallocate;
  Status Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata) override;

  // Frees what is in the pool. What is out no longer counts, and goes to the parent when it comes back.
  void Flush() override;

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return name_; }
  std::string DebugStr() const override;

 private:
  struct ReturnRecord;

  void Return(ReturnRecord& record);

  Status AdoptOrMatchSpec(const AllocationSpec& spec) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status DrawFromParent(const AllocationLogMetadata& metadata) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::string name_;
  const std::shared_ptr<Allocator> parent_;
  const bool lazy_;
  AllocationRegistry registry_;

  mutable Mutex mutex_;  // held while the parent allocates
  PoolSpec pool_spec_ ABSL_GUARDED_BY(mutex_);
  std::vector<Allocation> free_allocations_ ABSL_GUARDED_BY(mutex_);  // last in, first out
  int32_t allocations_from_parent_ ABSL_GUARDED_BY(mutex_) = 0;       // since the last flush
  uint32_t generation_ ABSL_GUARDED_BY(mutex_) = 0;                   // counts flushes
};

}  // namespace rezaz
