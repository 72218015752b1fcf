#include "rezaz/silo/hardware/socs/ruz/drivers/itp/events/itp_events.h"

#include <algorithm>
#include <span>
#include <utility>

#include "rezaz/silo/hardware/socs/ruz/drivers/common/back_end_interrupts.h"

namespace rezaz::itp {
namespace {

using CodeRange = std::pair<uint32_t, uint32_t>;  // the first and the last

constexpr bool kOff = false;

// The older chip has its first two groups twice; the second pair counts whole batches.
constexpr EventBit kOlderInt1[] = {
    {2, "FrameIntOnRowColInfo", kOff}, {3, "DnsCorexErrorInt"}, {4, "ItpCorexErrorInt"},
    {5, "PreFrameEndInterrupt", kOff}, {12, "C2comSlowRing"},   {13, "DnsCorexEndInt0"},
    {14, "DnsCorexEndInt1", kOff},     {15, "ItpCorexEndInt0"}, {16, "ItpCorexEndInt1", kOff},
    {17, "RdmaBayer", kOff},           {18, "WdmaYuv", kOff},
};
constexpr EventBit kOlderFrameInt1[] = {
    {0, "FrameStart", kOff}, {1, "FrameEndInterrupt", kOff}, {11, "CorruptedIrq", kOff}};
constexpr EventBit kOlderBatchInt1[] = {{0, "FrameStart"}, {1, "FrameEndInterrupt"}, {11, "CorruptedIrq"}};
constexpr EventBit kOlderInt2[] = {
    {1, "CoutfifoMainLinesErrorInt"},   {2, "CoutfifoLinearLinesErrorInt"},
    {3, "CoutfifoMcscLinesErrorInt"},   {4, "CinfifoIppColumnsErrorInt"},
    {5, "CoutfifoMainColumnsErrorInt"}, {6, "CoutfifoLinearColumnsErrorInt"},
    {7, "CoutfifoMcscColumnsErrorInt"}, {8, "CinfifoIppMissedFrameInt"},
    {9, "CinfifoIppOverflowInt"},       {12, "DmaHbwcErr"},
};
constexpr EventBit kOlderFrameInt2[] = {{0, "CinfifoIppLineErrorInt"}};
constexpr EventBit kOlderBatchInt2[] = {{0, "CinfifoIppLinesErrorInt"}};
constexpr EventBit kOlderScalerInt[] = {
    {0, "FrameEndInt", kOff},
    {1, "FrameStartInt", kOff},
    {2, "WdmaFinishInt"},
    {3, "CoreFinishInt", kOff},
    {7, "InputHorizontalOvfInt"},
    {8, "InputHorizontalUnfInt"},
    {9, "InputVerticalOvfInt"},
    {10, "InputVerticalUnfInt"},
    {11, "ScalerOverflowInt"},
    {12, "InputFrameCrushInt"},
    {16, "ShadowCopyFinishInt", kOff},
    {17, "ShadowCopyFinishOverInt", kOff},
    {20, "FmSubFrameFinishInt", kOff},
    {21, "FmSubFrameStartInt", kOff},
    {22, "VotfWdmaLostFlushInt"},
    {23, "VotfWdmaSlowRingStatusInt"},
    {24, "StallTimeoutInt"},
    {25, "OtfoutStallBlockingInt"},
    {26, "LinearInputHorizontalOvfInt"},
    {27, "LinearInputHorizontalUnfInt"},
    {28, "LinearInputVerticalOvfInt"},
    {29, "LinearInputVerticalUnfInt"},
    {30, "LinearScalerOverflowInt"},
    {31, "LinearStallTimeoutInt"},
};
constexpr CodeRange kOlderErrors[] = {{0x03, 0x04}, {0x0B, 0x0C}, {0x20, 0x2C}, {0x47, 0x4B},
                                      {0x56, 0x5F}, {0x63, 0x64}, {0x6B, 0x6C}, {0x80, 0x8C}};

constexpr EventBit kDnsInt1[] = {
    {0, "HbwcErr"},
    {1, "VotfSlowRing"},
    {2, "VotfLostConnection"},
    {3, "VotfLostFlush"},
    {4, "Coutfifo2PixelCntError"},
    {5, "Coutfifo2InputProtocolError"},
    {6, "Coutfifo2OverflowError"},
};
constexpr EventBit kItscInt1[] = {{0, "VotfLostFlush"}};
constexpr CodeRange kProErrors[] = {{0x0A, 0x17}, {0x4A, 0x5B}, {0x5D, 0x5D}, {0x60, 0x60},
                                    {0x64, 0x66}, {0xAA, 0xBB}, {0xBD, 0xBD}};

constexpr EventBit Software(const EventId& id, std::string_view name) {
  return {.bit = id.code, .name = name, .flags = id.flags};
}
constexpr EventBit kSoftwareEvents[] = {
    Software(kInitConfigSuccessEvent, "kInitConfigSuccessEvent"),
    Software(kInitConfigErrorEvent, "kInitConfigErrorEvent"),
    Software(kShadowConfigSuccessEvent, "kShadowConfigSuccessEvent"),
    Software(kShadowConfigErrorEvent, "kShadowConfigErrorEvent"),
    Software(kCopyShadowSuccessEvent, "kCopyShadowSuccessEvent"),
    Software(kCopyShadowErrorEvent, "kCopyShadowErrorEvent"),
    Software(kOneShotSuccessEvent, "kOneShotSuccessEvent"),
    Software(kOneShotErrorEvent, "kOneShotErrorEvent"),
};

EventGroup Group(std::string_view prefix, uint32_t base, std::span<const EventBit> bits) {
  return {.prefix = prefix, .base = base, .bits = bits};
}

const DriverEventTable& RuzInterruptEvents() {
  static const DriverEventTable& table = NewDriverEventTable({
      Group("Itp.Int1.", 0x00, kOlderInt1),
      Group("Itp.Int1.", 0x00, kOlderFrameInt1),
      Group("Itp.Int2.", 0x20, kOlderInt2),
      Group("Itp.Int2.", 0x20, kOlderFrameInt2),
      Group("Itp.ScalerInt.", 0x40, kOlderScalerInt),
      Group("ItpFro.Int1.", 0x60, kOlderInt1),
      Group("ItpFro.Int1.", 0x60, kOlderBatchInt1),
      Group("ItpFro.Int2.", 0x80, kOlderInt2),
      Group("ItpFro.Int2.", 0x80, kOlderBatchInt2),
  });
  return table;
}

// The colour block lacks the second output FIFO and the links, the raw front the second input FIFO.
const DriverEventTable& RuzProInterruptEvents() {
  constexpr std::span kInt0 = kInt0Bits;
  static const DriverEventTable& table = NewDriverEventTable({
      Group("Itp.ItpInt0.", 0x00, kInt0.first(24)),
      Group("Itp.ItpCmdqInt.", 0x20, kCmdqIntBits),
      Group("Itp.DnsInt0.", 0x40, kInt0.first(17)),
      Group("Itp.DnsInt0.", 0x40, kInt0.subspan(21)),
      Group("Itp.DnsInt1.", 0x60, kDnsInt1),
      Group("Itp.DnsCmdqInt.", 0x80, kCmdqIntBits),
      Group("Itp.ItscInt0.", 0xA0, kInt0),
      Group("Itp.ItscInt1.", 0xC0, kItscInt1),
      Group("Itp.ItscCmdqInt.", 0xE0, kCmdqIntBits),
  });
  return table;
}

}  // namespace

const PacingEvents& GetPacingEvents(ChipRevision chip_revision) {
  static constexpr PacingEvents kOlder{HwEvent(0x60), HwEvent(0x61), HwEvent(0x61),
                                       HwEvent(0x0F), HwEvent(0x0D), HwEvent(0x0D)};
  static constexpr PacingEvents kPro{HwEvent(0x00), HwEvent(0xA1), HwEvent(0x01),
                                     HwEvent(0x05), HwEvent(0x45), HwEvent(0x00)};
  return IsPro(chip_revision) ? kPro : kOlder;
}

const DriverEventTable& GetInterruptEvents(ChipRevision chip_revision) {
  return IsPro(chip_revision) ? RuzProInterruptEvents() : RuzInterruptEvents();
}

bool IsErrorInterrupt(ChipRevision chip_revision, uint32_t code) {
  const auto holds_code = [code](const CodeRange& range) { return range.first <= code && code <= range.second; };
  return !IsPro(chip_revision) ? std::ranges::any_of(kOlderErrors, holds_code)
                               : std::ranges::any_of(kProErrors, holds_code);
}

const DriverEventTable& ItpSoftwareEvents() {
  static const DriverEventTable& table = NewDriverEventTable({Group("Itp.Sw.", 0, kSoftwareEvents)});
  return table;
}

}  // namespace rezaz::itp
