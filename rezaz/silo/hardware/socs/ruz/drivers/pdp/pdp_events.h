// The events of the phase-detection processor: the interrupts of its three cores, and answers to transactions.
#pragma once

#include <cstdint>

#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

// The instance of a row is its core; the enabled rows are switched on with it.
const DriverEventTable& GetRuzPdpEventIds();

namespace pdp {

inline constexpr uint32_t kEventStride = 0x20;
constexpr EventId FrameStartEvent(uint32_t core) { return HwEvent(kEventStride * core); }
constexpr EventId FrameEndEvent(uint32_t core) { return HwEvent(kEventStride * core + 1); }

bool IsErrorInterrupt(const EventId& id);  // for an event of the table

// The code of a transaction's success; that of its failure is kNumTransactionKinds more.
enum class TransactionKind : uint32_t { kCorex = 3, kStart = 4, kFrame = 5, kSwReset = 6, kCrashCleanup = 7 };
inline constexpr uint32_t kNumTransactionKinds = 8;
constexpr EventId SuccessEvent(TransactionKind kind) { return TxEvent(static_cast<uint32_t>(kind)); }
constexpr EventId ErrorEvent(TransactionKind kind) {
  return TxErrorEvent(static_cast<uint32_t>(kind) + kNumTransactionKinds);
}

}  // namespace pdp
}  // namespace rezaz
