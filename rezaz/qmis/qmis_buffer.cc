/*
 * Passes the descriptor and requested size to HwBuffer and keeps the allocated size beside them.
 */
#include "rezaz/qmis/qmis_buffer.h"

#include "rezaz/api/strings/strings.h"

namespace rezaz {

QmisBuffer::QmisBuffer(int fd, uint64_t size, uint64_t allocated_size, const BufferProperties& properties,
                       const FenceFactory& fence_factory)
    : HwBuffer(fd, size, properties, fence_factory), allocated_size_(allocated_size) {}

// Called here because the members of QmisBuffer still exist at this point; by the time the base
// destructor runs, they are gone.
QmisBuffer::~QmisBuffer() { RunCleanups(); }

std::string QmisBuffer::DebugStr() const {
  return BuildRezazDebugStr("QmisBuffer", {{"Size", StrCat(GetSize())},
                                           {"AllocatedSize", StrCat(allocated_size_)},
                                           {"FD", StrCat(GetFd())},
                                           {"Attributes", AttributeStr()}});
}

}  // namespace rezaz
