// A graphics buffer that a Grallocator has allocated.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/android/native_handle.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/util/source_location.h"

namespace rezaz {

class Grallocator;
class GrallocBuffer;

// One graphics buffer that a Grallocator has handed out; its end frees the buffer.
struct GrallocatorAllocationRecord {
  ~GrallocatorAllocationRecord();

  const GrallocBuffer* buffer = nullptr;  // its identity in the log; gone by the time of the release
  uint64_t buffer_size = 0;
  Grallocator* allocator = nullptr;
  uint32_t buffer_id = 0;  // the proxy's
  AllocationSpec spec;
  AllocationLogMetadata log_metadata;
  SourceLocation location;
};

class GrallocBuffer : public HwBuffer {
 public:
  // The descriptor and the handle are good for as long as the record lives.
  GrallocBuffer(int fd, uint64_t size, const BufferProperties& properties, const FenceFactory& fence_factory,
                std::shared_ptr<GrallocatorAllocationRecord> record, const native_handle* handle);
  ~GrallocBuffer() override;

  const native_handle* GetNativeHandle() const override { return handle_; }
  std::string DebugStr() const override;

 private:
  const std::shared_ptr<GrallocatorAllocationRecord> record_;
  const native_handle* const handle_;
};

}  // namespace rezaz
