// Caps what its users may hold of one parent at a time. The cap is tested before the parent is asked and without a
// lock, so requests that run at the same moment may together exceed it.
#pragma once

#include <memory>
#include <ostream>
#include <string>
#include <string_view>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/memory/allocation_quota.h"
#include "rezaz/memory/allocation_registry.h"

namespace rezaz {

class QuotaAllocator : public Allocator {
 public:
  // InvalidArgument without a parent, or for a quota of nothing.
  static StatusOr<std::shared_ptr<QuotaAllocator>> Create(std::string_view name, std::shared_ptr<Allocator> parent,
                                                          AllocationQuota quota);
  QuotaAllocator(std::string_view name, std::shared_ptr<Allocator> parent, AllocationQuota quota);
  // Fatal while an allocation is out.
  ~QuotaAllocator() override;

  // ResourceExhausted, at once, when the quota is used up. Framework buffers count as items, not as bytes.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  // Fatal, or a warning, when there are any.
  void CheckNoOutstandingAllocations() const;
  void LogOutstandingAllocations() const;

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return name_; }
  std::string DebugStr() const override;

 private:
  struct QuotaAllocationRecord;

  Status CheckRequest(const AllocationSpec& spec) const;
  Status CheckAllocation(const Allocation& allocation) const;
  std::string OutstandingStr() const;

  const std::string name_;
  const std::shared_ptr<Allocator> parent_;
  const AllocationQuota quota_;
  AllocationRegistry registry_;
};

}  // namespace rezaz
