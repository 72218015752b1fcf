#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_events.h"

#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"

namespace rezaz {
namespace {

using namespace ipp;

constexpr uint32_t kStride = 0x20;
constexpr uint32_t kSecondGroup = 0x60;
constexpr uint32_t kFroBase = 0xC0;

constexpr EventBit kFirstGroupBits[] = {
    {0, "FrameStart"},
    {1, "FrameEndInterrupt"},
    {2, "FrameIntOnRowColInfo"},
    {3, "IrqCorrupted"},
    {4, "CorexErrorInt"},
    {5, "PSlverr"},
    {6, "PreFrameEndInterrupt"},
    {7, "CoutfifoDataOutEndInt"},
    {8, "CoutfifoFrameOutEndInt"},
    {9, "StrpOutDmaInLast"},
    {10, "BdsDataOutLast"},
    {11, "ZslOutDmaInLast"},
    {12, "Bcrop1DataInLast"},
    {13, "Bcrop0DataInLast"},
    {15, "RgbyhistDataOutLast"},
    {16, "ThstatDataInLast"},
    {17, "GpDataInLast"},
    {18, "CinfifoDataOutEndInt"},
    {19, "CinfifoFrameOutEndInt"},
    {20, "CorexEndInt0"},
    {21, "CorexEndInt1"},
    {22, "CoutfifoSizeError"},
    {23, "CoutfifoLineError"},
    {24, "CoutfifoColError"},
    {25, "CoutfifoOverflowError"},
    {26, "CinfifoTotalSizeErrorInt"},
    {27, "CinfifoLinesErrorInt"},
    {28, "CinfifoColumnsErrorInt"},
    {29, "CinfifoStreamOverflowSig"},
    {30, "FrameStartBeforeFrameEndCorrupted"},
};
constexpr EventBit kSecondGroupBits[] = {
    {0, "CdafInt"},
    {1, "CoutfifoFrameOutStartInfo"},
    {2, "CinfifoFrameInEndInfo"},
    {3, "CinfifoFrameInStartInfo"},
    {4, "ThstatStatisticsDone"},
};

// These are spelt differently in the two sets.
constexpr EventBit kPlainHistogram[] = {{14, "RgbyHist2DmaDone"}};
constexpr EventBit kFroHistogram[] = {{14, "Rgbyhist2dmaDone"}};
constexpr EventBit kPlainFroGroups[] = {{5, "FroGroup2"}, {6, "FroGroup4"}, {7, "FroGroup5"}};
constexpr EventBit kFroFroGroups[] = {{5, "FroGroup2Int"}, {6, "FroGroup4Int"}, {7, "FroGroup5Int"}};

constexpr uint32_t kErrorBits[] = {3, 4, 5, 22, 23, 24, 25, 26, 27, 28, 29, 30};

constexpr EventBit Success(TransactionEvents events, std::string_view name, bool enabled = true) {
  return {.bit = events.success, .name = name, .enabled = enabled, .flags = QMIS_EVENT_TX};
}
constexpr EventBit Error(TransactionEvents events, std::string_view name) {
  return {.bit = events.error, .name = name, .flags = QMIS_EVENT_TX | QMIS_EVENT_ERROR};
}
constexpr EventBit kAnswers[] = {
    Success(kRawConfig, "RawConfigOk"),
    Error(kRawConfig, "RawConfigError"),
    Success(kGpConfig, "GaussianPyramidConfigSuccess"),
    Error(kGpConfig, "GaussianPyramidConfigError"),
    Success(kMotionVectorRead, "TnrGlobalMotionVectorReadSuccess"),
    Error(kMotionVectorRead, "TnrGlobalMotionVectorReadError"),
    Success(kGpDmaDisable, "GaussianPyramidDmaDisableSuccess", false),
    Error(kGpDmaDisable, "GaussianPyramidDmaDisableError"),
    Success(kImmediateGpDmaDisable, "GaussianPyramidImmediatelyDmaDisableSuccess", false),
    Error(kImmediateGpDmaDisable, "GaussianPyramidImmediatelyDmaDisableError"),
};

}  // namespace

const DriverEventTable& IppSwEventTable() {
  static const DriverEventTable& table = NewDriverEventTable({{"Ipp.SwInterrupts.{}.", 0, 0x100, kNumCores, kAnswers}});
  return table;
}

const DriverEventTable& IppHwEventTable() {
  static const DriverEventTable& table = NewDriverEventTable({
      {"Ipp.Int1.Context{}", 0, kStride, kNumCores, kFirstGroupBits},
      {"Ipp.Int1.Context{}", 0, kStride, kNumCores, kPlainHistogram},
      {"Ipp.Int2.Context{}", kSecondGroup, kStride, kNumCores, kSecondGroupBits},
      {"Ipp.Int2.Context{}", kSecondGroup, kStride, kNumCores, kPlainFroGroups},
      {"IppFro.Int0.Context{}", kFroBase, kStride, kNumCores, kFirstGroupBits},
      {"IppFro.Int0.Context{}", kFroBase, kStride, kNumCores, kFroHistogram},
      {"IppFro.Int1.Context{}", kFroBase + kSecondGroup, kStride, kNumCores, kSecondGroupBits},
      {"IppFro.Int1.Context{}", kFroBase + kSecondGroup, kStride, kNumCores, kFroFroGroups},
  });
  return table;
}

std::vector<EventId> ipp::GetContextInterrupts(uint32_t context, bool fro) {
  std::vector<EventId> events = {FrameEndEvent(context, fro), FrameStartEvent(context)};
  for (const uint32_t bit : kErrorBits) events.push_back(HwEvent((fro ? kFroBase : 0) + kStride * context + bit));
  return events;
}

}  // namespace rezaz
