// The events of the align block and of the driver's transactions.
#pragma once

#include "rezaz/qmis/qmis_event.h"

namespace rezaz::ztnr_align {

inline constexpr EventId kStartSuccessEvent = TxEvent(1);
inline constexpr EventId kCleanupSuccessEvent = TxEvent(2);
inline constexpr EventId kStartErrorEvent = TxErrorEvent(3);
inline constexpr EventId kCleanupErrorEvent = TxErrorEvent(4);
inline constexpr EventId kFroDone = HwEvent(2);  // a batch of one exposure has been processed

inline constexpr EventId kSoftwareEvents[] = {kStartSuccessEvent, kCleanupSuccessEvent, kStartErrorEvent,
                                              kCleanupErrorEvent};
inline constexpr EventId kIrqEvents[] = {HwEvent(0), HwEvent(1), kFroDone};

}  // namespace rezaz::ztnr_align
