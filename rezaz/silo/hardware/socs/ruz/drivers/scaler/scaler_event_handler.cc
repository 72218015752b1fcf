#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/scaler_event_handler.h"

#include <algorithm>
#include <span>

#include "rezaz/api/log/log.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/back_end_interrupts.h"

namespace rezaz {
namespace {

using enum ScalerEventHandler::Action;

// For the codes from `first` to `last`.
struct Rule {
  uint32_t first;
  uint32_t last;
  ScalerEventHandler::Action action;
};

constexpr uint32_t kInt1 = 32;
constexpr uint32_t kCmdqInt = 64;

constexpr EventBit kMcscInt1[] = {
    {0, "RdmaM0Finish"}, {6, "RdmaVotfLostConnection"}, {8, "CompDecError"}, {9, "DjagFinish"}};
constexpr EventBit kMcscChainInt1[] = {
    {1, "WdmaM{}Finish"}, {10, "Sc{}Finish"}, {15, "Pc{}Finish"}, {20, "Conv420{}Finish"}, {25, "Bchs{}Finish"}};
constexpr Rule kMcscRules[] = {{0, 0, kFrameStart}, {1, 1, kFrameEnd}, {2, 9, kNone},   {10, 27, kReset},
                               {28, 28, kNone},     {29, 29, kReset},  {32, 38, kNone}, {40, 40, kReset},
                               {41, 61, kNone},     {64, 65, kNone}};

constexpr EventBit kScscInt1[] = {
    {0, "RdmaM0Finish"}, {3, "RdmaVotfLostConnection"}, {5, "CompDecError"}, {6, "DjagFinish"}};
constexpr EventBit kScscChainInt1[] = {
    {1, "WdmaM{}Finish"}, {7, "Sc{}Finish"}, {9, "Pc{}Finish"}, {11, "Conv420{}Finish"}, {13, "Bchs{}Finish"}};
constexpr Rule kScscRules[] = {{0, 0, kFrameStart}, {1, 1, kFrameEnd}, {2, 9, kNone},
                               {10, 29, kReset},    {32, 34, kNone},   {35, 35, kReset},
                               {37, 37, kReset},    {38, 46, kNone},   {64, 66, kNone}};

constexpr EventBit kOlderBits[] = {
    {0, "FrameEndInt"},           {1, "FrameStartInt"},         {2, "WdmaFinishInt"},
    {3, "CoreFinishInt"},         {7, "InputHorizontalOvfInt"}, {8, "InputHorizontalUnfInt"},
    {9, "InputVerticalOvfInt"},   {10, "InputVerticalUnfInt"},  {11, "ScalerOverflowInt"},
    {12, "InputFrameCrushInt"},   {16, "ShadowCopyFinishInt"},  {17, "ShadowCopyFinishOverInt"},
    {20, "FmSubFrameFinishInt"},  {21, "FmSubFrameStartInt"},   {24, "StallTimeoutInt"},
    {25, "CompDecErrInt"},        {27, "VotfRdma0ErrLostInt"},  {28, "VotfRdmaSlowRingStatusInt"},
    {29, "VotfRdmaLostFlushInt"},
};
constexpr Rule kOlderRules[] = {{0, 0, kFrameEnd}, {1, 1, kFrameStart}, {2, 3, kNone}, {20, 21, kNone}};

}  // namespace

struct ScalerEventHandler::Rules {
  const DriverEventTable& table;
  std::span<const Rule> by_code;
  bool names_unexpected = false;
};

namespace {

const ScalerEventHandler::Rules& RulesFor(ScalerKind kind, ChipRevision chip_revision) {
  static const ScalerEventHandler::Rules mcsc{NewDriverEventTable({{"Mcsc.Int0.", 0, 0, 1, kInt0Bits},
                                                                   {"Mcsc.Int1.", kInt1, 0, 1, kMcscInt1},
                                                                   {"Mcsc.Int1.", kInt1, 1, 5, kMcscChainInt1},
                                                                   {"Mcsc.CmdqInt.", kCmdqInt, 0, 1, kCmdqIntBits}}),
                                              kMcscRules};
  static const ScalerEventHandler::Rules scsc{NewDriverEventTable({{"Scsc.Int0.", 0, 0, 1, kInt0Bits},
                                                                   {"Scsc.Int1.", kInt1, 0, 1, kScscInt1},
                                                                   {"Scsc.Int1.", kInt1, 1, 2, kScscChainInt1},
                                                                   {"Scsc.CmdqInt.", kCmdqInt, 0, 1, kCmdqIntBits}}),
                                              kScscRules};
  static const ScalerEventHandler::Rules older{NewDriverEventTable({{"Mcsc.ScalerInterrupt0.", 0, 0, 1, kOlderBits}}),
                                               kOlderRules, true};
  return !IsPro(chip_revision) ? older : kind == ScalerKind::kMultiChannel ? mcsc : scsc;
}

}  // namespace

ScalerEventHandler::ScalerEventHandler(ScalerKind kind, ChipRevision chip_revision)
    : rules_(RulesFor(kind, chip_revision)) {}

const DriverEventTable& ScalerEventHandler::GetIrqEventTable() const { return rules_.table; }

ScalerEventHandler::Action ScalerEventHandler::HandleEvent(const QmisEvent& event) const {
  const EventId& id = event.id;
  const DriverEventInfo* const known = FindEvent(rules_.table, id);
  if (known == nullptr) {
    LOG(WARNING) << "Received unrecognized IRQ event: " << id;
    return kNone;
  }
  const auto rule =
      std::ranges::find_if(rules_.by_code, [&](const Rule& r) { return r.first <= id.code && id.code <= r.last; });
  if (rule != rules_.by_code.end()) {
    if (rule->action == kReset) {
      LOG(WARNING) << "Received error event: " << id << ", counter " << event.counter << ". Performing sw reset.";
    }
    return rule->action;
  }
  if (rules_.names_unexpected) {
    LOG(WARNING) << "Received unexpected IRQ event: " << known->name;
  } else {
    LOG(WARNING) << "Received event: " << id << ", counter " << event.counter << ", is not handled currently.";
  }
  return kNone;
}

}  // namespace rezaz
