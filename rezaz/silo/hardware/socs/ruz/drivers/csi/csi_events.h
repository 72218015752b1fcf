// The events of the CSI receiver: interrupts of its links, write DMAs and elastic buffer, and answers to transactions.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

enum class CsisWdmaId : uint32_t { kZsl0 = 0, kStrp0 = 3, kCsis0 = 6, kCount = 10 };  // the first of each family

inline constexpr uint32_t kNumZslWdmas = 3;
inline constexpr uint32_t kNumCsisWdmas = 4;
CsisWdmaId GetZslWdmaId(uint32_t instance);
CsisWdmaId GetCsisWdmaId(uint32_t instance);

// The instance of a row is its link, its write DMA within the family, or its channel of the elastic buffer.
const DriverEventTable& GetCsiLinkEventTable();
const DriverEventTable& CsiZslDmaEventTable();
const DriverEventTable& CsiCsisDmaEventTable();
const DriverEventTable& CsiEbufEventTable();

namespace csi {

inline constexpr EventId kConfigSuccessEvent = TxEvent(1);
inline constexpr EventId kConfigDmaBufSuccessEvent = TxEvent(2);
inline constexpr EventId kDisableDmaSuccessEvent = TxEvent(3);
inline constexpr EventId kConfigErrorEvent = TxErrorEvent(4);
inline constexpr EventId kConfigDmaBufErrorEvent = TxErrorEvent(5);
inline constexpr EventId kDisableDmaErrorEvent = TxErrorEvent(6);

inline constexpr uint32_t kEventStride = 0x20;  // between links, and between write DMAs

constexpr EventId FrameStartEvent(uint32_t link) { return HwEvent(0x200 + kEventStride * link); }
constexpr EventId FrameEndEvent(uint32_t link) { return HwEvent(0x101 + kEventStride * link); }
constexpr EventId CrcErrorEvent(uint32_t link) { return HwEvent(0x001 + kEventStride * link); }

// For an event of the link table.
bool IsLinkError(const EventId& id);
std::vector<EventId> GetEnabledLinkErrors(uint32_t link);

// For an event of a write DMA's table.
struct WdmaEventInfo {
  enum class Kind { kFrameStart, kFrameEnd, kFifoFull, kOtherError, kOther };
  Kind kind = Kind::kOther;
  int32_t channel = 0;  // of a start or an end
};
WdmaEventInfo LookupWdmaEvent(const EventId& id);
std::vector<EventId> GetEnabledWdmaEvents(CsisWdmaId id);

// For an event of the elastic buffer's table.
bool IsEbufFull(const EventId& id);

}  // namespace csi
}  // namespace rezaz
