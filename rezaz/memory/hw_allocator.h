// A session's way to the buffers that the imaging hardware reaches. It draws them from the device's allocator, and
// accounts for those that this session holds.
#pragma once

#include <memory>
#include <ostream>
#include <string>

#include "rezaz/api/controllers/buffer_management_controller.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/memory/allocation_registry.h"

namespace rezaz {

class HwAllocator : public Allocator {
 public:
  // InvalidArgument without a controller.
  static StatusOr<std::shared_ptr<HwAllocator>> Create(std::shared_ptr<BufferManagementController> controller);
  explicit HwAllocator(std::shared_ptr<BufferManagementController> controller);
  // Fatal while an allocation is out.
  ~HwAllocator() override;

  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return "hardware"; }
  std::string DebugStr() const override;

 private:
  struct HwAllocationRecord;

  AllocationRegistry registry_;
  const std::shared_ptr<BufferManagementController> controller_;
};

}  // namespace rezaz
