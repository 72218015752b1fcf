#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_phy.h"

#include <algorithm>
#include <span>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

constexpr uint32_t kPhyBase[csi::kCsisLinkNum] = {0x1300, 0x1B00, 0x2300, 0x2800, 0x2B00, 0x3000, 0x3300, 0x3800};
constexpr uint32_t kLaneStride = 0x100;  // the clock lane comes first

// Most values are fixed settings of the PHY's maker.
struct PhyStep {
  enum Kind { kWrite, kSetBits, kSettle, kLowRate, kRateBand };
  uint32_t offset = 0;
  uint32_t value = 0;  // but for kWrite, the mask
  Kind kind = kWrite;
};
using enum PhyStep::Kind;

constexpr PhyStep kLaneOff[] = {{0x00, 0}};
constexpr PhyStep kCommon[] = {{0x1000, 0x10}, {0x1004, 0x110}, {0x1008, 0x3223}, {0x100C, 0}};
constexpr PhyStep kDphyCommon[] = {{0x1010, 0x200}};
constexpr PhyStep kCphyCommon[] = {{0x1010, 0x40}};
// clang-format off
constexpr PhyStep kDphyClockLane[] = {
    {0x04, 0x1450}, {0x08, 9}, {0x0C, 0xEA40}, {0x10, 2}, {0x14, 0x8600}, {0x18, 0x4000}, {0x1C, 0}, {0x30, 0x301},
    {0x40, 1}, {0x00, 1}};
constexpr PhyStep kDphyDataLane[] = {
    {0x00, 0}, {0x04, 0x1450}, {0x08, 9}, {0x0C, 0xEA40}, {0x10, 2}, {0x10, 0x300, kRateBand}, {0x14, 0x8600},
    {0x18, 0x4000}, {0x1C, 0}, {0x20, 0}, {0x24, 0x40}, {0x30, 0xFF, kSettle}, {0x30, 0x100, kLowRate}, {0x34, 3},
    {0x40, 1, kSetBits}, {0x50, 0x81A}, {0x00, 1}};
constexpr PhyStep kCphyLane[] = {
    {0x00, 1}, {0x04, 0x1450}, {0x08, 9}, {0x0C, 0x82B8}, {0x10, 1}, {0x14, 0x8600}, {0x18, 0x4000}, {0x1C, 0x200},
    {0x20, 0x638}, {0x24, 0x40}, {0x30, 0xFF, kSettle}, {0x30, 0x100, kLowRate}, {0x34, 0x32}, {0x64, 0x1503},
    {0x68, 0x32}};
// clang-format on

// The rates, in Mbps, from which a D-PHY's settle value is one more. From 1500 on it counts a slower clock.
constexpr uint32_t kLowestSettle = 5;
constexpr int64_t kLowRateSteps[] = {90,   110,  130,  150,  170,  190,  210,  230,  250,  280,  300,  320,  340,  360,
                                     380,  400,  420,  440,  460,  480,  500,  520,  550,  570,  590,  610,  630,  650,
                                     670,  690,  710,  730,  750,  770,  800,  820,  840,  860,  880,  900,  920,  940,
                                     960,  980,  1000, 1020, 1040, 1070, 1090, 1110, 1130, 1150, 1170, 1190, 1210, 1230,
                                     1250, 1270, 1290, 1320, 1340, 1360, 1380, 1400, 1420, 1440, 1460, 1480};
constexpr int64_t kDphyHighRate = 1500;
constexpr uint32_t kLowestHighRateSettle = 7;
constexpr int64_t kHighRateSteps[] = {1590, 1750, 1920, 2080, 2250, 2420, 2580, 2750, 2920,
                                      3080, 3250, 3420, 3580, 3750, 3910, 4080, 4250, 4410};

struct RateSettings {
  uint32_t settle = 0;
  bool is_low_rate = false;
  uint32_t band = 0;
};

RateSettings GetRateSettings(uint64_t mipi_rate, bool is_cphy) {
  const auto mbps = static_cast<int64_t>(mipi_rate / 1'000'000);
  const int64_t rounded = DivideRoundUp(mbps, 10) * 10;
  if (is_cphy) return {.settle = rounded >= 1000 ? 7u : 9u, .is_low_rate = mbps < 500};

  const auto steps_taken = [&](std::span<const int64_t> steps) -> uint32_t {
    return std::ranges::upper_bound(steps, rounded) - steps.begin();
  };
  RateSettings settings{.settle = rounded < kDphyHighRate ? kLowestSettle + steps_taken(kLowRateSteps)
                                                          : kLowestHighRateSettle + steps_taken(kHighRateSteps),
                        .is_low_rate = mbps < kDphyHighRate};
  if (mbps >= kDphyHighRate && mbps < 3000) settings.band = mbps < 2000 ? 0x300 : 0x200;
  return settings;
}

void Append(IoEntryBuilder& io, uint32_t base, std::span<const PhyStep> steps, const RateSettings& rate) {
  for (const auto& [offset, value, kind] : steps) {
    const RegisterRef reg{"csis_phy", "phy", base + offset};
    switch (kind) {
      case kWrite: io.Write(csi::kPhyBlock, reg, value); break;
      case kSetBits: io.Modify(csi::kPhyBlock, reg, value, value); break;
      case kSettle: io.Modify(csi::kPhyBlock, reg, rate.settle, value); break;
      case kLowRate: io.Modify(csi::kPhyBlock, reg, rate.is_low_rate ? value : 0, value); break;
      case kRateBand: io.Modify(csi::kPhyBlock, reg, rate.band, value); break;
    }
  }
}

}  // namespace

Status ConfigurePhy(QmisClient& client, int32_t link, int32_t lanes, uint64_t mipi_rate, bool is_cphy) {
  if (link < 0 || link >= csi::kCsisLinkNum) return InvalidArgumentError("Unknown CSIS link.");
  CHECK_NE(mipi_rate, 0u);
  const RateSettings rate = GetRateSettings(mipi_rate, is_cphy);
  IoEntryBuilder io(&client);
  const auto for_lanes = [&](int32_t first, int32_t last, std::span<const PhyStep> steps) {
    for (int32_t lane = first; lane <= last; ++lane) Append(io, kPhyBase[link] + kLaneStride * lane, steps, rate);
  };

  if (!is_cphy) for_lanes(0, lanes, kLaneOff);
  Append(io, 0, kCommon, rate);
  if (is_cphy) {
    Append(io, 0, kCphyCommon, rate);
    for_lanes(1, lanes, kCphyLane);
  } else {
    Append(io, 0, kDphyCommon, rate);
    for_lanes(0, 0, kDphyClockLane);
    for_lanes(1, lanes, kDphyDataLane);
  }
  return io.Submit().status();
}

}  // namespace rezaz
