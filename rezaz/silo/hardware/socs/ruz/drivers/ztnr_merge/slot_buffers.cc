/*
 * Allocates a slot's buffer when a batch first reaches that slot and reuses it afterwards, but
 * enrols each requested buffer again on every call.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/slot_buffers.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<std::vector<uint64_t>> SlotBuffers::GetAddresses(QmisClient& client, uint32_t count) {
  std::vector<uint64_t> addresses;
  for (uint32_t slot = 0; slot < count; ++slot) {
    // Slots are visited in order, so a missing one belongs at the end.
    if (slot == buffers_.size()) {
      ASSIGN_OR_RETURN(std::shared_ptr<Buffer> buffer,
                       AllocateBuffer(client, size_, kAllocDefault, GetDoneFenceFactory(), {name_}));
      buffers_.push_back(std::move(buffer));
    }
    ASSIGN_OR_RETURN(const uint64_t address,
                     client.BufferEnroll(buffers_[slot], /*dma_read=*/true, /*dma_write=*/true));
    addresses.push_back(address);
  }
  return addresses;
}

}  // namespace rezaz
