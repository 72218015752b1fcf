/*
 * Allocates the memory behind HwBufferBackedMem, maps it for the CPU and enrolls it with the
 * client for a DMA address. The chip revision, looked up at each allocation, decides between
 * cached and uncached memory.
 */
#include "rezaz/silo/hardware/socs/common/drivers/cmdq/hw_buffer_backed_mem.h"

#include "rezaz/api/util/chip_revision.h"

namespace rezaz {

AllocationFlags DeviceMemoryFlags() {
  constexpr ChipRevision kChipWithCachedMemory{5};
  return kChipRevision == kChipWithCachedMemory ? kAllocDefault : kAllocUncached;
}

StatusOr<DeviceMemory> MakeDeviceMemory(QmisClient& client, Allocator& allocator, uint64_t size) {
  DeviceMemory memory;
  ASSIGN_OR_RETURN(memory.buffer, AllocateBuffer(allocator, size, DeviceMemoryFlags(), GetDoneFenceFactory(),
                                                 {"HwBufferBackedMem::HwBufferBackedMem"}));
  // The size must match exactly; an allocator that rounds up is refused.
  if (memory.buffer->GetSize() != size)
    return InternalErrorBuilder() << "Asked for " << size << " bytes and got " << memory.buffer;
  ASSIGN_OR_RETURN(memory.handle, memory.buffer->Map(0, size, BufferAccessMode::kReadWrite));
  // Enrolled for reading only, although the CPU's mapping above can also write.
  ASSIGN_OR_RETURN(memory.dma_address, client.BufferEnrollReadOnly(memory.buffer));
  return memory;
}

}  // namespace rezaz
