// Where the register groups of the statistics engine lie. Its driver and its model both go by these numbers.
#pragma once

#include <cstdint>

namespace imaging_driver::z3aa {

enum Block : int32_t { kEngineBlock = 0, kSystemBlock = 1, kLineBufferBlock = 2 };

// The engine's block begins with the global registers. Then come three words for each path and context: the frame
// counter, that counter before the last switch of shadow sets, and the set bits.
constexpr uint32_t BayerSyncOffset(int context) { return 0x88 + 12 * context; }
constexpr uint32_t PdafSyncOffset(int context) { return 0xAC + 12 * context; }
inline constexpr uint32_t kSyncBlockSize = 12;
inline constexpr uint32_t kSetInUseBit = 1 << 1;    // read only
inline constexpr uint32_t kSetRequestBit = 1 << 2;  // taken at the next start of a frame

// A bit for each Bayer context and then for each PDAF context: whether its current frame was programmed.
inline constexpr uint32_t kFrameValid = 0xC4;
inline constexpr int kFirstPdafValidBit = 3;

// One bank for each shadow set and context.
constexpr uint32_t BankOffset(int shadow_set, int context) { return 0x10000 + 0x20000 * shadow_set + 0x8000 * context; }
inline constexpr uint32_t kBankSize = 0x5400;

// Within a bank.
enum Group : uint32_t {
  kHwEnable = 0x000,
  kFrameConfig = 0x004,
  kLinearization = 0x024,
  kBlcConfig = 0x02C,
  kDgConfig = 0x038,
  kGreenImbalance = 0x048,
  kDpcConfig = 0x050,
  kLscConfig = 0x064,
  kLscStats = 0x078,
  kAwbStats = 0x094,
  kHistogram0 = 0x0B0,
  kHistogram1 = 0x0D0,
  kHistogram2 = 0x0F0,
  kPostLscAeStats = 0x110,
  kFlickerStats = 0x128,
  kCdafStats = 0x134,
  kWbgBdsMotion = 0x234,
  kCcm = 0x27C,
  kGtm = 0x298,
  kGamma = 0x2A0,
  kCsc = 0x2A8,
  kRgbScaler = 0x2CC,
  kScaler = 0x2E4,
  kOutputFormatter0 = 0x334,
  kOutputFormatter1 = 0x358,
  kOutputFormatter2 = 0x37C,
  kRgbTapout = 0x3A0,
  kZzhdr = 0x3B0,
  kSparsePd = 0x3C8,
  kUaeStats = 0x4D4,
  kLightness = 0x4E8,
  kBilateralGridStat = 0x4F8,
  kPreLscAeStats = 0x508,

  kLinearizationLut = 0x1000,
  kGreenImbalanceLut = 0x1410,
  kLscLut = 0x1A10,
  kCdafGammaLut = 0x3610,
  kGtmLut = 0x36D0,
  kGammaLut = 0x38F0,
  kRgbScalerLut = 0x39B0,
  kScalerLut0 = 0x3AB0,
  kScalerLut1 = 0x3BB0,
  kScalerLut2 = 0x3CB0,
  kLightnessLut = 0x3DB0,

  kBatchModeCommon = 0x4000,
  kBatchModeBayerAddresses = 0x4004,  // begins with the Bayer frame id
  kBatchModePdafAddresses = 0x41E8,

  kPdafHwEnable = 0x5000,
  kPdafIfConfig = 0x5004,  // begins with the PDAF frame id
  kPdafStatsConfig = 0x5014,
  kPdafLut = 0x5100,
};

}  // namespace imaging_driver::z3aa
