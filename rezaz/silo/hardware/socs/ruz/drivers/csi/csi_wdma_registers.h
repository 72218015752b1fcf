// The registers of one write DMA: turns batches into writes, and reads what the hardware is doing. Keeps no state.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_dma_batch.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_settings.h"

namespace rezaz {

class CsiWdmaRegisters {
 public:
  CsiWdmaRegisters(QmisClient* client, CsisWdmaId id);

  // Idle values, with addresses that fault.
  Status InitializeDma(const CsiWdmaRoute& route, const CsiRouting& routing) const;

  // Arms the batches' channels. Consecutive batches of several frames use the two halves of the address slots in turn.
  Status AppendBatches(IoEntryBuilder& io, std::span<const CsiDmaBatch> batches, bool upper_half,
                       const CsiWdmaRoute& route, ChipRevision chip_revision) const;
  void AppendDisableEntry(IoEntryBuilder& io, int32_t channel) const;
  void AppendBwLimiter(IoEntryBuilder& io, int64_t bandwidth, uint32_t cycles_per_us, float headroom) const;

  StatusOr<uint32_t> ReadActiveControl(int32_t channel) const;
  StatusOr<std::string> DescribeChannel(int32_t channel) const;

 private:
  int64_t GetBaseOffset(int32_t channel) const;
  IoEntryBuilder& Select(IoEntryBuilder& io, int32_t channel = 0) const;
  Status AppendCompression(IoEntryBuilder& io, const CsiDmaBatch& batch, uint32_t first_slot,
                           ChipRevision chip_revision) const;

  QmisClient* const client_;
  const CsisWdmaId id_;
};

}  // namespace rezaz
