// The events of the image pipe's device: its interrupts on either chip, and the ends of the driver's transactions.
#pragma once

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz::itp {

inline constexpr EventId kInitConfigSuccessEvent = TxEvent(1);
inline constexpr EventId kInitConfigErrorEvent = TxErrorEvent(2);
inline constexpr EventId kShadowConfigSuccessEvent = TxEvent(3);
inline constexpr EventId kShadowConfigErrorEvent = TxErrorEvent(4);
inline constexpr EventId kCopyShadowSuccessEvent = TxEvent(5);
inline constexpr EventId kCopyShadowErrorEvent = TxErrorEvent(6);
inline constexpr EventId kOneShotSuccessEvent = TxEvent(7);
inline constexpr EventId kOneShotErrorEvent = TxErrorEvent(8);

// The interrupts that pace the pipe.
struct PacingEvents {
  EventId frame_start;
  EventId frame_end;          // the output is written
  EventId watched_frame_end;  // what the watchdog waits for; on the newer chip the blocks before the scaler are done
  EventId itp_corex_end;      // the engine that copies a block's shadow bank has finished
  EventId dns_corex_end;
  EventId corex_init_trigger;
};

const PacingEvents& GetPacingEvents(ChipRevision chip_revision);
const DriverEventTable& GetInterruptEvents(ChipRevision chip_revision);
bool IsErrorInterrupt(ChipRevision chip_revision, uint32_t code);
const DriverEventTable& ItpSoftwareEvents();

}  // namespace rezaz::itp
