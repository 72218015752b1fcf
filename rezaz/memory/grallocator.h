// Graphics buffers: for the GPU, other processes, protected memory and the JPEG encoder.
#pragma once

#include <cstdint>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/memory/allocation_registry.h"
#include "rezaz/memory/gralloc_buffer.h"
#include "rezaz/memory/gralloc_proxy.h"

namespace rezaz {

class Grallocator : public Allocator {
 public:
  // As `flag_check_mode`: refuse requests with neither kAllocIpcSharable nor kAllocGpuAccess.
  static constexpr uint32_t kRequireSharingOrGpu = 1;

  // The proxy is not owned and must not be null.
  static StatusOr<std::shared_ptr<Grallocator>> Create(GrallocProxy* proxy, uint32_t flag_check_mode);
  Grallocator(GrallocProxy* proxy, uint32_t flag_check_mode);
  // Fatal while an allocation is out.
  ~Grallocator() override;

  // An image comes in the layout that was asked for. Only with kAllocIpcSharable the platform lays it out, since
  // another process goes by the handle, and the allocation's format says how.
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;
  virtual AllocationFlags GetSupportedFlags() const;

  // Null while a cached graph has no session: allocations then fail, and releases still free. No call is inside the old
  // proxy afterwards.
  void SetGrallocProxy(GrallocProxy* proxy);

  void DumpState(std::ostream& os) override;
  std::string GetInstanceName() const override { return "gralloc"; }
  std::string DebugStr() const override;

 private:
  friend struct GrallocatorAllocationRecord;

  Status Validate(const AllocationSpec& spec) const;
  StatusOr<Allocation> AllocateAsBlobs(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                       SourceLocation location);
  StatusOr<GrallocAllocation> AllocateFromProxy(const ImageFormat& format, AllocationFlags flags);
  std::vector<std::shared_ptr<Buffer>> Adopt(const GrallocAllocation& gralloc_allocation, const AllocationSpec& spec,
                                             const AllocationLogMetadata& metadata, SourceLocation location);
  void Release(const GrallocatorAllocationRecord& record);

  SharedMutex proxy_mutex_;  // also held while the proxy is called
  GrallocProxy* proxy_ ABSL_GUARDED_BY(proxy_mutex_);
  AllocationRegistry registry_;
  const uint32_t flag_check_mode_;
};

}  // namespace rezaz
