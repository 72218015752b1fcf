/*
 * Describes the engine's events as constant groups of bits, from which lookup tables are built on
 * first use. A group repeats its bits for several contexts at a fixed distance, and this has to
 * match the arithmetic of Z3aaEvent() and Z3aaAnswers in the header. The public functions differ
 * just in the groups they combine; names are looked up in the table that holds all of them.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_events.h"

#include "rezaz/api/strings/format.h"

namespace rezaz {
namespace {

using enum Z3aaInterrupt;

constexpr EventBit Interrupt(Z3aaInterrupt interrupt, std::string_view name, uint32_t numbered = 0) {
  return {.bit = static_cast<uint32_t>(interrupt), .name = name, .numbered = numbered};
}
// Takes the code of context 0, to which the group adds the context. The flags come from the event
// that success() builds, so that the table entry and a received event agree.
constexpr EventBit Success(const Z3aaAnswers& answers, std::string_view name) {
  return {.bit = answers.success_code, .name = name, .flags = answers.success(0).flags};
}
constexpr EventBit Error(const Z3aaAnswers& answers, std::string_view name) {
  return {.bit = answers.error_code, .name = name, .flags = answers.error(0).flags};
}

// Histogram1 and Histogram2 have no entry of their own: the count of 3 on Histogram0 covers codes
// 8 to 10, which must stay consecutive in the enum.
constexpr EventBit kBayerBits[] = {
    Interrupt(kBayerStartOfFrame, "BayerStartOfFrame"),
    Interrupt(kBayerEndOfFrame, "BayerEndOfFrame"),
    Interrupt(kBayerCdafPrimary, "BayerCdafPrimary"),
    Interrupt(kBayerCdafWindows, "BayerCdafWindows"),
    Interrupt(kBayerAeStats, "BayerAeStats"),
    Interrupt(kBayerAwbStats, "BayerAwbStats"),
    Interrupt(kBayerLscStats, "BayerLscStats"),
    Interrupt(kBayerFlickerStats, "BayerFlickerStats"),
    Interrupt(kBayerHistogram0, "BayerHistogram", 3),
    Interrupt(kBayerUaeStats, "BayerUaeStats"),
    Interrupt(kBayerMotionMetering, "BayerMotionMetering"),
};
constexpr EventBit kPdafBits[] = {
    Interrupt(kPdafStartOfFrame, "PdafStartOfFrame"),
    Interrupt(kPdafEarly, "PdafEarly"),
    Interrupt(kPdafEndOfFrame, "PdafEndOfFrame"),
};
constexpr EventBit kDebugBits[] = {
    {0, "HwTimeout"},
    {1, "BusError"},
    {2, "AxiReadDataOverflow"},
    {3, "AxiWriteDataOverflow"},
};
constexpr EventBit kContextAnswerBits[] = {
    Success(kContextConfigAnswers, "Context{}ConfigSuccessEvent"),
    Error(kContextConfigAnswers, "Context{}ConfigErrorEvent"),
};
constexpr EventBit kBayerAnswerBits[] = {
    Success(kBayerFrameSyncAnswers, "kBayer{}FrameSync"),
    Error(kBayerFrameSyncAnswers, "kBayer{}FrameSyncError"),
    Success(kBayerConfigAnswers, "kContext{}BayerConfigSuccess"),
    Error(kBayerConfigAnswers, "kContext{}BayerConfigError"),
};
constexpr EventBit kPdafAnswerBits[] = {
    Success(kPdafFrameSyncAnswers, "kPdaf{}FrameSync"),
    Error(kPdafFrameSyncAnswers, "kPdaf{}FrameSyncError"),
    Success(kPdafConfigAnswers, "kContext{}PdafConfigSuccess"),
    Error(kPdafConfigAnswers, "kContext{}PdafConfigError"),
};

// Contexts lie 32 codes apart: kBayerAeStats is 4 in context 0 and 36 in context 1.
constexpr EventGroup kBayer = {"Z3aa.Interrupts.Context{}", 0, kZ3aaInterruptsPerContext, kZ3aaNumContexts, kBayerBits};
constexpr EventGroup kPdaf = {"Z3aa.Interrupts.Context{}", 0, kZ3aaInterruptsPerContext, kZ3aaNumPdafContexts,
                              kPdafBits};
// Starts at 3 * 32 = 96, just after the last context's interrupts, and exists once.
constexpr EventGroup kDebug = {"Z3aa.DebugInterrupts.", kZ3aaNumContexts* kZ3aaInterruptsPerContext, 0, 1, kDebugBits};
// Answers of neighbouring contexts have neighbouring codes: the config success codes are 1, 2 and
// 3, the errors 14, 15 and 16. A further context would run into the next kind of answer, which
// starts at 4.
constexpr EventGroup kContextAnswers = {"Z3aa.SwInterrupts.", 0, 1, kZ3aaNumContexts, kContextAnswerBits};
constexpr EventGroup kBayerAnswers = {"Z3aa.SwInterrupts.", 0, 1, kZ3aaNumContexts, kBayerAnswerBits};
constexpr EventGroup kPdafAnswers = {"Z3aa.SwInterrupts.", 0, 1, kZ3aaNumPdafContexts, kPdafAnswerBits};

template <const EventGroup&... kGroups>
const DriverEventTable& TableOf() {
  // Each list of groups is an instantiation with its own static, so its table is built once, at
  // the first call, and the reference stays good.
  static const DriverEventTable& table = NewDriverEventTable({kGroups...});
  return table;
}

}  // namespace

const DriverEventTable& Z3aaBayerInterrupts() { return TableOf<kBayer>(); }
const DriverEventTable& Z3aaPdafInterrupts() { return TableOf<kPdaf>(); }
const DriverEventTable& Z3aaDebugInterrupts() { return TableOf<kDebug>(); }
const DriverEventTable& Z3aaSwInterrupts() { return TableOf<kContextAnswers, kBayerAnswers, kPdafAnswers>(); }
const DriverEventTable& Z3aaBayerSwInterrupts() { return TableOf<kBayerAnswers>(); }
const DriverEventTable& Z3aaPdafSwInterrupts() { return TableOf<kPdafAnswers>(); }
const DriverEventTable& AllZ3aaEvents() {
  return TableOf<kBayer, kPdaf, kDebug, kContextAnswers, kBayerAnswers, kPdafAnswers>();
}

std::string GetZ3aaEventName(const EventId& event) {
  // An event outside the tables still gets a printable text, so callers need no check.
  const DriverEventInfo* info = FindEvent(AllZ3aaEvents(), event);
  return info != nullptr ? info->name : fmt::format("Unknown Z3AA Event: {}", event);
}

}  // namespace rezaz
