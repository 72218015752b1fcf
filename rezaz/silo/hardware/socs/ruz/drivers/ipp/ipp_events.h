// The events of the pre-processor: the interrupts of its three contexts, and answers to transactions.
#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

// The instance of a row is its context. The enabled answers are switched on at power-up.
const DriverEventTable& IppSwEventTable();
const DriverEventTable& IppHwEventTable();  // the plain interrupts, and those that come once for a batch ("FRO")

namespace ipp {

constexpr EventId FrameStartEvent(uint32_t context) { return HwEvent(0x20 * context); }  // also once for a batch
constexpr EventId FrameEndEvent(uint32_t context, bool fro) { return HwEvent((fro ? 0xC1 : 0x01) + 0x20 * context); }
std::vector<EventId> GetContextInterrupts(uint32_t context, bool fro);

struct TransactionEvents {
  EventId Success(uint32_t context) const { return TxEvent(context << 8 | success); }
  EventId Error(uint32_t context) const { return TxErrorEvent(context << 8 | error); }

  uint32_t success;
  uint32_t error;
};
inline constexpr TransactionEvents kRawConfig{3, 3};
inline constexpr TransactionEvents kGpConfig{5, 6};
inline constexpr TransactionEvents kMotionVectorRead{7, 8};
inline constexpr TransactionEvents kGpDmaDisable{9, 10};
inline constexpr TransactionEvents kImmediateGpDmaDisable{11, 12};

}  // namespace ipp
}  // namespace rezaz
