#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_events.h"

#include "rezaz/api/log/log.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

using csi::kEventStride;

constexpr uint32_t kLinkInt1Base = 0x100;
constexpr uint32_t kFrameStartBase = 0x200;
constexpr uint32_t kFrameEndBase = 0x300;
constexpr uint32_t kWdmaBase = 0x400;
constexpr uint32_t kEbufBase = 0x540;

// The marks say which errors a link switches on.
constexpr EventBit kLinkInt0[] = {
    {0, "ErrId"},
    {1, "ErrCrc"},
    {2, "ErrEcc"},
    {3, "ErrWrongConfig", false},
    {4, "ErrOver"},
    {5, "ErrCrcPh"},
    {6, "MalCrc"},
    {.bit = 12, .name = "RxInvalidCodeHsLane", .numbered = 4},
    {.bit = 16, .name = "ErrSotHsLane", .numbered = 4},
    {.bit = 20, .name = "ErrSotSyncHsLane", .numbered = 4},
};
constexpr uint32_t kFirstInt1Error = 3;
constexpr EventBit kLinkInt1[] = {
    {0, "LineEnd", false}, {1, "FrameEnd", false}, {2, "FrameStart", false}, {3, "ErrLostFe"},
    {4, "ErrLostFs"},      {5, "HresolMismatch"},  {6, "VresolMismatch"},
};
constexpr EventBit kFrameStarts[] = {{0, "FrameStartCh", false, 32}};
constexpr EventBit kFrameEnds[] = {{0, "FrameEndCh", false, 32}};

constexpr uint32_t kWdmaFrameStart = 4;
constexpr uint32_t kWdmaFrameEnd = 8;
constexpr uint32_t kWdmaFifoFull = 12;
constexpr EventBit kWdmaBits[] = {
    {0, "LineEnd", false, 4},
    {kWdmaFrameStart, "FrameStart", true, 4},
    {kWdmaFrameEnd, "FrameEnd", true, 4},
    {kWdmaFifoFull, "FifoFull"},
    {13, "QreqnP", false},
    {14, "LastdataError"},
    {15, "LastaddrError"},
    {16, "AbortDone", false},
    {17, "FstartInFlushCh", true, 2},
    {20, "Overlap", true, 4},
    {24, "FrameDrop", true, 4},
    {28, "C2comLostFlushCh", true, 2},
    {30, "C2comSlowRing"},
};

constexpr EventBit kEbufBits[] = {{0, "Full"}, {csi::kNumEbufChannels, "FakeFrameDone"}};

constexpr uint32_t FirstCodeOf(CsisWdmaId id) { return kWdmaBase + kEventStride * static_cast<uint32_t>(id); }

}  // namespace

CsisWdmaId GetZslWdmaId(uint32_t instance) {
  CHECK_LT(instance, kNumZslWdmas);
  return static_cast<CsisWdmaId>(instance);
}

CsisWdmaId GetCsisWdmaId(uint32_t instance) {
  CHECK_LT(instance, kNumCsisWdmas);
  return static_cast<CsisWdmaId>(static_cast<uint32_t>(CsisWdmaId::kCsis0) + instance);
}

const DriverEventTable& GetCsiLinkEventTable() {
  static const DriverEventTable& table = NewDriverEventTable({
      {"Csi.CsisInt0.Context{}", 0, kEventStride, csi::kCsisLinkNum, kLinkInt0},
      {"Csi.CsisInt1.Context{}", kLinkInt1Base, kEventStride, csi::kCsisLinkNum, kLinkInt1},
      {"Csi.FsInt.Context{}", kFrameStartBase, kEventStride, csi::kCsisLinkNum, kFrameStarts},
      {"Csi.FeInt.Context{}", kFrameEndBase, kEventStride, csi::kCsisLinkNum, kFrameEnds},
  });
  return table;
}

const DriverEventTable& CsiZslDmaEventTable() {
  static const DriverEventTable& table = NewDriverEventTable(
      {{"CsiZslDma.Int.Context{}", FirstCodeOf(CsisWdmaId::kZsl0), kEventStride, kNumZslWdmas, kWdmaBits}});
  return table;
}

const DriverEventTable& CsiCsisDmaEventTable() {
  static const DriverEventTable& table = NewDriverEventTable(
      {{"CsiCsisDma.Int.Context{}", FirstCodeOf(CsisWdmaId::kCsis0), kEventStride, kNumCsisWdmas, kWdmaBits}});
  return table;
}

const DriverEventTable& CsiEbufEventTable() {
  static const DriverEventTable& table =
      NewDriverEventTable({{"CsiEbuf.Int.Ebuf{}", kEbufBase, 1, csi::kNumEbufChannels, kEbufBits}});
  return table;
}

namespace csi {

bool IsLinkError(const EventId& id) {
  return id.code < kLinkInt1Base || (id.code < kFrameStartBase && id.code % kEventStride >= kFirstInt1Error);
}

std::vector<EventId> GetEnabledLinkErrors(uint32_t link) { return GetEnabledEvents(GetCsiLinkEventTable(), link); }

WdmaEventInfo LookupWdmaEvent(const EventId& id) {
  using enum WdmaEventInfo::Kind;
  const uint32_t bit = id.code % kEventStride;
  if (bit < kWdmaFrameStart) return {kOther};
  if (bit < kWdmaFrameEnd) return {kFrameStart, static_cast<int32_t>(bit - kWdmaFrameStart)};
  if (bit < kWdmaFifoFull) return {kFrameEnd, static_cast<int32_t>(bit - kWdmaFrameEnd)};
  if (bit == kWdmaFifoFull) return {kFifoFull};
  return {CsiZslDmaEventTable().at(HwEvent(kWdmaBase + bit)).enabled ? kOtherError : kOther};
}

// Only the CSIS family has more than one channel.
std::vector<EventId> GetEnabledWdmaEvents(CsisWdmaId id) {
  std::vector<EventId> events;
  for (const EventBit& row : kWdmaBits) {
    if (!row.enabled) continue;
    const uint32_t count = id >= CsisWdmaId::kCsis0 && row.numbered != 0 ? row.numbered : 1;
    for (uint32_t i = 0; i < count; ++i) events.push_back(HwEvent(FirstCodeOf(id) + row.bit + i));
  }
  return events;
}

bool IsEbufFull(const EventId& id) { return id.code < kEbufBase + kNumEbufChannels; }

}  // namespace csi
}  // namespace rezaz
