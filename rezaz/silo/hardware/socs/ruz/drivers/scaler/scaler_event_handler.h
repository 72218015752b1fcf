// Knows the interrupts of one scaler on one chip, and says what the driver is to do about each.
#pragma once

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

enum class ScalerKind { kMultiChannel, kSingleChannel };

// From any thread.
class ScalerEventHandler {
 public:
  enum class Action { kNone, kFrameStart, kFrameEnd, kReset };
  struct Rules;

  ScalerEventHandler(ScalerKind kind, ChipRevision chip_revision);

  const DriverEventTable& GetIrqEventTable() const;

  // Logs errors and what it does not expect.
  Action HandleEvent(const QmisEvent& event) const;

 private:
  const Rules& rules_;
};

}  // namespace rezaz
