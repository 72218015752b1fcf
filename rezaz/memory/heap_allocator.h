// Ordinary process memory, for requests that ask for it with kAllocHeap and nothing else.
#pragma once

#include <ostream>
#include <string>
#include <string_view>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/memory/allocation_registry.h"

namespace rezaz {

class HeapAllocator : public Allocator {
 public:
  explicit HeapAllocator(std::string_view name);
  // Fatal while an allocation is out.
  ~HeapAllocator() override;

  // Zero-filled. FailedPrecondition for other flags, ResourceExhausted when the process gets no such memory.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return name_; }
  std::string DebugStr() const override;

 private:
  struct HeapAllocationRecord;

  const std::string name_;
  AllocationRegistry registry_;
};

}  // namespace rezaz
