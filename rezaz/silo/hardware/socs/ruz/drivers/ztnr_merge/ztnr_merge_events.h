// Knows the interrupts of the merge block on each chip, and says what the driver is to do about each event.
#pragma once

#include <vector>

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {
namespace ztnr_merge {

inline constexpr EventId kFrameStart = HwEvent(0);
inline constexpr EventId kFrameEnd = HwEvent(1);  // of the whole batch
// Of the transaction that runs at a frame's end.
inline constexpr EventId kFrameDone = TxEvent(3);
inline constexpr EventId kFrameDoneFailed = TxErrorEvent(4);

}  // namespace ztnr_merge

// From any thread.
class ZtnrMergeEventHandler {
 public:
  enum class Action { kNone, kFrameStart, kFrameEnd, kFrameDone, kFrameDoneFailed, kDmaError, kReset };
  struct Chip;

  explicit ZtnrMergeEventHandler(ChipRevision chip_revision);

  const DriverEventTable& GetIrqEventTable() const;
  std::vector<EventId> GetDmaErrorEvents() const;

  // Logs errors and what it does not expect.
  Action HandleEvent(const QmisEvent& event) const;

 private:
  const Chip& chip_;
};

}  // namespace rezaz
