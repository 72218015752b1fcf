// The buffers that a QmisClient hands out.
#pragma once

#include <cstdint>
#include <string>

#include "rezaz/api/memory/hw_buffer.h"

namespace rezaz {

// Memory that the driver allocated.
class QmisBuffer : public HwBuffer {
 public:
  QmisBuffer(int fd, uint64_t size, uint64_t allocated_size, const BufferProperties& properties,
             const FenceFactory& fence_factory);
  ~QmisBuffer() override;  // runs the cleanups, which free the memory

  uint64_t GetAllocatedSize() const { return allocated_size_; }  // GetSize() is what was asked for
  std::string DebugStr() const override;

 private:
  const uint64_t allocated_size_;
};

}  // namespace rezaz
