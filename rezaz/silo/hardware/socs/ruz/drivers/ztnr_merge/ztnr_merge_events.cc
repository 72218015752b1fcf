/*
 * Gives the merge block's interrupts their names and turns events into actions for the driver.
 * Each kind of chip has one constant pair: an event table that names the codes, and a list of code
 * ranges with an action. The constructor picks the pair by chip revision, and HandleEvent looks an
 * event up in both halves. The handler holds only a reference to that pair, so calls share no
 * state that changes.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_events.h"

#include <algorithm>
#include <span>

#include "rezaz/api/log/log.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/back_end_interrupts.h"

namespace rezaz {
namespace {

using enum ZtnrMergeEventHandler::Action;

// For the interrupts from `first` to `last`. One without a rule is an error that has no consequence.
struct Rule {
  uint32_t first;
  uint32_t last;
  ZtnrMergeEventHandler::Action action;
};

constexpr uint32_t kInt1 = 32;
constexpr uint32_t kCmdqInt = 64;

constexpr EventBit kOlderBits[] = {
    {0, "FrameStart"},
    {1, "AllFrameDone"},
    {3, "DmaErrorStatus"},
    {4, "VotfSlowRing"},
    {5, "VotfLostConnection"},
    {6, "CorexOperationError"},
    {7, "Set0ConfigurationDone"},
    {8, "Set1ConfigurationDone"},
    {9, "SharpCoutfifoOverflow"},
    {10, "SharpCoutfifoColumnError"},
    {11, "SharpCoutfifoLineError"},
    {12, "SharpCoutfifoLineTotalSizeError"},
};
constexpr EventBit kMuteBits[] = {{0, "Mute"}, {1, "Unmute"}};
// Codes 4 to 6 and 9 to 12 have a name but no rule, so HandleEvent logs them and returns kNone.
// Codes 7 and 8 return kNone without a log.
constexpr Rule kOlderRules[] = {{0, 0, kFrameStart}, {1, 1, kFrameEnd}, {3, 3, kDmaError}, {7, 8, kNone}};

// Those of Int0 that other blocks name otherwise.
constexpr EventBit kOwnInt0Bits[] = {{4, "CLoaderEndInt"}, {11, "CCloaderError"}, {27, "VotfSlowRing"}};
constexpr EventBit kInt1Bits[] = {
    {0, "VotfLostFlush"}, {1, "HbwcErrCur0"}, {2, "HbwcErrCur1"}, {3, "HbwcErrPre0"}, {4, "HbwcErrPre1"}};
// The ranges count codes, not bits: 33 to 36 are bits 1 to 4 of Int1, whose codes start at 32.
constexpr Rule kProRules[] = {{0, 0, kFrameStart}, {1, 1, kFrameEnd}, {2, 9, kNone},
                              {10, 10, kReset},    {13, 26, kReset},  {33, 36, kDmaError}};

// `end` is exclusive: (0, 4) gives entries 0 to 3. The calls in ChipOf leave out entries 4, 11 and
// 27, which kOwnInt0Bits supplies.
constexpr std::span<const EventBit> CommonInt0Bits(size_t first, size_t end) {
  return std::span(kInt0Bits).subspan(first, end - first);
}

}  // namespace

struct ZtnrMergeEventHandler::Chip {
  const DriverEventTable& table;
  std::span<const Rule> rules;
};

namespace {

const ZtnrMergeEventHandler::Chip& ChipOf(ChipRevision chip_revision) {
  // Built on the first call and kept until the program ends, so the reference in a handler stays
  // valid.
  static const ZtnrMergeEventHandler::Chip older{
      NewDriverEventTable({{"ZtnrMerge.Int.", 0, 0, 1, kOlderBits}, {"ZtnrMerge.SecuIntMute.", 32, 0, 1, kMuteBits}}),
      kOlderRules};
  static const ZtnrMergeEventHandler::Chip pro{
      NewDriverEventTable({{"ZtnrMerge.Int0.", 0, 0, 1, CommonInt0Bits(0, 4)},
                           {"ZtnrMerge.Int0.", 0, 0, 1, CommonInt0Bits(5, 11)},
                           {"ZtnrMerge.Int0.", 0, 0, 1, CommonInt0Bits(12, 27)},
                           {"ZtnrMerge.Int0.", 0, 0, 1, CommonInt0Bits(28, 30)},
                           {"ZtnrMerge.Int0.", 0, 0, 1, kOwnInt0Bits},
                           {"ZtnrMerge.Int1.", kInt1, 0, 1, kInt1Bits},
                           {"ZtnrMerge.CmdqInt.", kCmdqInt, 0, 1, kCmdqIntBits}}),
      kProRules};
  return IsPro(chip_revision) ? pro : older;
}

}  // namespace

ZtnrMergeEventHandler::ZtnrMergeEventHandler(ChipRevision chip_revision) : chip_(ChipOf(chip_revision)) {}

const DriverEventTable& ZtnrMergeEventHandler::GetIrqEventTable() const { return chip_.table; }

std::vector<EventId> ZtnrMergeEventHandler::GetDmaErrorEvents() const {
  std::vector<EventId> events;
  for (const Rule& rule : chip_.rules) {
    // The action is part of the loop condition, so other rules add nothing. Older chips yield code
    // 3, Pro chips 33 to 36.
    for (uint32_t code = rule.first; rule.action == kDmaError && code <= rule.last; ++code)
      events.push_back(HwEvent(code));
  }
  return events;
}

ZtnrMergeEventHandler::Action ZtnrMergeEventHandler::HandleEvent(const QmisEvent& event) const {
  const EventId& id = event.id;
  if (id == ztnr_merge::kFrameDone) return kFrameDone;
  if (id == ztnr_merge::kFrameDoneFailed) return kFrameDoneFailed;
  const DriverEventInfo* const known = FindEvent(chip_.table, id);
  // Rules compare the code alone, while the table is searched by the whole id. An event must be
  // found in both to get past the warning.
  const auto rule =
      std::ranges::find_if(chip_.rules, [&](const Rule& r) { return r.first <= id.code && id.code <= r.last; });
  if (known == nullptr || rule == chip_.rules.end()) {
    LOG(WARNING) << "Received error event: " << id << (known != nullptr ? " " + known->name : "") << ", counter "
                 << event.counter << ", is not handled currently.";
    return kNone;
  }
  if (rule->action == kReset || rule->action == kDmaError) {
    LOG(WARNING) << "Received error event: " << known->name << ", counter " << event.counter
                 << (rule->action == kReset ? ". Performing sw reset." : "");
  }
  return rule->action;
}

}  // namespace rezaz
