// The events of the statistics engine: its interrupts, and the answers to its driver's transactions.
#pragma once

#include <cstdint>
#include <string>

#include "rezaz/qmis/qmis_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

inline constexpr int kZ3aaNumContexts = 3;
inline constexpr int kZ3aaNumPdafContexts = 2;

// Of one context.
enum class Z3aaInterrupt : uint32_t {
  kBayerStartOfFrame,
  kBayerEndOfFrame,
  kBayerCdafPrimary,
  kBayerCdafWindows,
  kBayerAeStats,
  kBayerAwbStats,
  kBayerLscStats,
  kBayerFlickerStats,
  kBayerHistogram0,
  kBayerHistogram1,
  kBayerHistogram2,
  kBayerUaeStats,  // on Pro, the exposure grid before lens shading
  kBayerMotionMetering,
  kPdafStartOfFrame,
  kPdafEarly,  // the windows are written
  kPdafEndOfFrame,
};
inline constexpr uint32_t kZ3aaInterruptsPerContext = 32;

using Z3aaInterruptMask = uint16_t;
constexpr Z3aaInterruptMask ToMask(Z3aaInterrupt interrupt) { return 1u << static_cast<uint32_t>(interrupt); }

constexpr EventId Z3aaEvent(Z3aaInterrupt interrupt, int context) {
  return HwEvent(kZ3aaInterruptsPerContext * context + static_cast<uint32_t>(interrupt));
}
constexpr Z3aaInterrupt GetZ3aaInterrupt(const EventId& event) {
  return static_cast<Z3aaInterrupt>(event.code % kZ3aaInterruptsPerContext);
}

// The two answers to one kind of transaction, by their codes in context 0.
struct Z3aaAnswers {
  uint32_t success_code;
  uint32_t error_code;

  constexpr EventId success(int context) const { return TxEvent(success_code + context); }
  constexpr EventId error(int context) const { return TxErrorEvent(error_code + context); }
};
inline constexpr Z3aaAnswers kContextConfigAnswers = {1, 14};
inline constexpr Z3aaAnswers kBayerFrameSyncAnswers = {4, 17};
inline constexpr Z3aaAnswers kPdafFrameSyncAnswers = {7, 20};
inline constexpr Z3aaAnswers kBayerConfigAnswers = {9, 22};
inline constexpr Z3aaAnswers kPdafConfigAnswers = {12, 25};

// Names and contexts. The last two are parts of Z3aaSwInterrupts.
const DriverEventTable& Z3aaBayerInterrupts();
const DriverEventTable& Z3aaPdafInterrupts();
const DriverEventTable& Z3aaDebugInterrupts();
const DriverEventTable& Z3aaSwInterrupts();
const DriverEventTable& Z3aaBayerSwInterrupts();
const DriverEventTable& Z3aaPdafSwInterrupts();
const DriverEventTable& AllZ3aaEvents();

std::string GetZ3aaEventName(const EventId& event);

}  // namespace rezaz
