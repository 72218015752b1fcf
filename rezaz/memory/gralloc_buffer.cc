/*
 * Ties a platform buffer to its record: a GrallocBuffer shares the record, and the end of the
 * record hands the buffer back to its Grallocator.
 */
#include "rezaz/memory/gralloc_buffer.h"

#include <utility>

#include "rezaz/api/strings/strings.h"
#include "rezaz/memory/grallocator.h"

namespace rezaz {

GrallocatorAllocationRecord::~GrallocatorAllocationRecord() { allocator->Release(*this); }

GrallocBuffer::GrallocBuffer(int fd, uint64_t size, const BufferProperties& properties,
                             const FenceFactory& fence_factory, std::shared_ptr<GrallocatorAllocationRecord> record,
                             const native_handle* handle)
    : HwBuffer(fd, size, properties, fence_factory), record_(std::move(record)), handle_(handle) {}

// Comes before record_ is let go, since dropping its last reference ends the descriptor and the
// handle.
GrallocBuffer::~GrallocBuffer() { RunCleanups(); }

std::string GrallocBuffer::DebugStr() const {
  return BuildRezazDebugStr(
      "GrallocBuffer", {{"AllocatedSize", StrCat(GetSize())}, {"FD", StrCat(GetFd())}, {"Attributes", AttributeStr()}});
}

}  // namespace rezaz
