// Asks its parents in order; the first that can serve a request does. So a node asks one allocator, and the request
// lands on the kind of memory that fits its flags.
#pragma once

#include <memory>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/memory/allocator.h"

namespace rezaz {

class MultiAllocator : public Allocator {
 public:
  static StatusOr<std::shared_ptr<MultiAllocator>> Create(std::string_view name,
                                                          std::vector<std::shared_ptr<Allocator>> allocators);
  MultiAllocator(std::string_view name, std::vector<std::shared_ptr<Allocator>> allocators);

  // Unavailable, with the reason of each parent, when all refuse.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return name_; }
  std::string DebugStr() const override;

 private:
  const std::string name_;
};

}  // namespace rezaz
