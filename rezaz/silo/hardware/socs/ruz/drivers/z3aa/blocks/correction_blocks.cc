// The corrections of the raw input before it is measured. They follow the tuning, and are off without one.

#include <algorithm>

#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/tuning_inputs.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"
#include "rezaz_iq/z3_shared/ruz/translators/blc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/disparity_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dpc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/sensor_gamma_online_translator.h"

namespace rezaz {
namespace {

// Builds the translator inputs that the black level, gain, disparity and pixel correction blocks
// have in common. The caller chooses the gain: some pass the frame's, others pass 1.
template <typename Inputs>
Inputs MakeInputs(const Z3aaRequirements& requirements, float digital_gain) {
  Inputs inputs;
  inputs.bayer_pattern = GetBayerPattern(requirements);
  inputs.sensor_bit_depth = requirements.sensor_bit_depth;
  inputs.digital_gain = digital_gain;
  // Only some input types have a size. The test depends on the template parameter, so for a type
  // without bayer_width the branch is dropped instead of failing to compile; a type that has the
  // width must have the height too.
  if constexpr (requires { inputs.bayer_width; }) {
    inputs.bayer_width = requirements.bayer_input_size.width;
    inputs.bayer_height = requirements.bayer_input_size.height;
  }
  return inputs;
}

// Shares its tuning with Z3aaDg: both call TranslateBlc, and the type of the group selects what is
// filled in.
struct Z3aaBlc {
  static void SetDefaults(BlcConfigValue& group, const Z3aaRequirements& requirements) {
    // The register scale is 32 times that of a 10-bit sample: 64 * 32 = 2048.
    constexpr uint16_t kOffset = 2048;  // 64 at 10 bits
    group.SetSwBlcBayerType(requirements.bayer_type);
    group.SetSwBlcParamOffsetR(kOffset);
    group.SetSwBlcParamOffsetGr(kOffset);
    group.SetSwBlcParamOffsetGb(kOffset);
    group.SetSwBlcParamOffsetB(kOffset);
  }

  // The gain passed is 1, because the frame's digital gain is handled in Z3aaDg. Without a tuning
  // the default offsets stay in the registers.
  static Status Configure(BlcConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    if (frame.tuning.blc == nullptr) return OkStatus();
    return TranslateBlc(*frame.tuning.blc, MakeInputs<BlcInputs>(job.requirements, 1), &group);
  }
};

struct Z3aaLinearization {
  static void SetDefaults(LinearizationConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwLinearizationBayerType(requirements.bayer_type);
  }

  static Status Configure(LinearizationConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    if (frame.tuning.sensor_gamma == nullptr) return OkStatus();
    LinearizationLut table{};
    RETURN_IF_ERROR(TranslateSensorGamma(*frame.tuning.sensor_gamma, GetBayerPattern(job.requirements), &group, &table,
                                         /*apply_tuning=*/true));
    // The translator decides whether the block is on, so the bit is read after it has run, and the
    // table is skipped when the block is off.
    if (group.GetSwLinearizationEnable()) job.WriteTable("linearization_lut", z3aa::kLinearizationLut, table);
    return OkStatus();
  }
};

struct Z3aaDg {
  // All four channels get the same gain, with 65536 as 1: a gain of 2.5 becomes 163840. The cast
  // saturates before the limit is applied, so a huge gain cannot overflow on conversion; a gain of
  // 256 gives 16777216 and is held at 16777215, the most that 24 bits can hold.
  static void SetGain(DgConfigValue& group, float gain) {
    constexpr uint32_t kUnity = 1 << 16;
    constexpr uint32_t kLargest = (1 << 24) - 1;
    for (int channel = 0; channel < 4; ++channel)
      group.SetSwDgainChannel(channel, std::min(SaturatingCast<uint32_t>(gain * kUnity), kLargest));
  }

  // The only block here whose defaults switch it on. A gain of 1 leaves the level unchanged until
  // Configure sets the frame's.
  static void SetDefaults(DgConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwDgEnable(true);
    group.SetSwDgBayerType(requirements.bayer_type);
    SetGain(group, 1);
  }

  static Status Configure(DgConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // With a black level tuning the translator works out the channel gains from the frame's gain.
    // SetGain is the path without one, so the frame's gain is used either way.
    if (frame.tuning.blc != nullptr)
      return TranslateBlc(*frame.tuning.blc, MakeInputs<BlcInputs>(job.requirements, frame.digital_gain), &group);
    SetGain(group, frame.digital_gain);
    return OkStatus();
  }
};

struct Z3aaGreenImbalance {
  static void SetDefaults(GreenImbalanceConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwGreenImbalanceBayerType(requirements.bayer_type);
    // The centre is rounded up to an even pixel, which keeps it on the same colour of the Bayer
    // pattern: a width of 4082 gives 2041 and then 2042, while 4080 gives 2040 at once.
    group.SetSwGreenImbalanceCenterX((requirements.bayer_input_size.width / 2 + 1) & ~1);
    group.SetSwGreenImbalanceCenterY((requirements.bayer_input_size.height / 2 + 1) & ~1);
  }

  static Status Configure(GreenImbalanceConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    if (frame.tuning.disparity == nullptr) return OkStatus();
    GreenImbalanceLut table{};
    // The frame's digital gain is handed over here, unlike in Z3aaBlc and Z3aaDpc, which pass 1.
    RETURN_IF_ERROR(TranslateDisparity(
        *frame.tuning.disparity, MakeInputs<DisparityInputs>(job.requirements, frame.digital_gain), &group, &table));
    if (group.GetSwGreenImbalanceEnable()) job.WriteTable("green_imbalance_lut", z3aa::kGreenImbalanceLut, table);
    return OkStatus();
  }
};

struct Z3aaDpc {
  // A tuning replaces the detector's six values; the others are fixed.
  static void SetDefaults(DpcConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwDpcBayerType(requirements.bayer_type);
    group.SetSwDpcZzhdrType(11);
    group.SetSwDpcT1ShortExposure(true);
    group.SetSwDpcZzhdrT1Gain(256);
    group.SetSwDpcZzhdrT2Gain(256);
    group.SetSwDpcShortExpoCorrectionBound(2560);
    group.SetSwDpcMaxPixelValue(30720);
    group.SetSwDpcMinPixelValue(-1024);
    group.SetSwDpcLowerBoundMultiplier(24);
    group.SetSwDpcUpperBoundMultiplier(8);
    group.SetSwDpcLargerThanMeanThreshold(4096);
    group.SetSwDpcSmallerThanMeanThreshold(3072);
    group.SetSwDpcRangeMultiplier(12);
    group.SetSwDpcGradientMultiplier(20);
  }

  static Status Configure(DpcConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // This switch follows the frame and not the tuning, so it is set before the early return.
    group.SetSwSparsePdEnable(frame.sparse_pd_enabled);
    if (frame.tuning.dpc == nullptr) return OkStatus();
    return TranslateDpc(*frame.tuning.dpc, MakeInputs<DpcInputs>(job.requirements, 1), &group);
  }
};

struct Z3aaLsc {
  // A centred grid of 32 x 24 cells, counted in tiles of 2 x 2 pixels.
  static void SetDefaults(LscConfigValue& group, const Z3aaRequirements& requirements) {
    const auto [width, height] = requirements.bayer_input_size;
    // Rounded up so that the grid reaches over the whole image: 32 cells of 2-pixel tiles span 64
    // pixels per tile of cell width. A width of 4000 gives 63 tiles, and 32 * 63 * 2 = 4032
    // pixels.
    const int32_t cell_width = std::clamp((width + 63) / 64, 4, 256);
    const int32_t cell_height = std::clamp((height + 47) / 48, 4, 256);
    group.SetSwLscBayerType(requirements.bayer_type);
    group.SetSwLscGridCellWidth(cell_width);
    group.SetSwLscGridCellHeight(cell_height);
    // The reciprocals are 16-bit fractions, rounded down: 65536 / 63 = 1040. They are derived from
    // the cell sizes and must change with them.
    group.SetSwLscGridCellWidthReciprocal(65536 / cell_width);
    group.SetSwLscGridCellHeightReciprocal(65536 / cell_height);
    // Half of what the grid has over the image, in tiles: for a width of 4000 it is (2016 - 2000)
    // / 2 = 8, so the overhang is equal on both sides.
    group.SetSwLscOffsetX((32 * cell_width - width / 2) / 2);
    group.SetSwLscOffsetY((24 * cell_height - height / 2) / 2);
  }

  static Status Configure(LscConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // This block feeds the statistics behind it.
    group.SetSwUaeStatsEnable(frame.ae.unclipped_grid.has_value());
    group.SetSwAwbStatsEnable(frame.awb.has_value());
    // Flicker needs its settings to be present and also enabled; for the other statistics here,
    // being present is enough.
    group.SetSwFlickerStatsEnable(WantsFlickerStats(frame));
    group.SetSwAeStatsEnable(frame.ae.grid.has_value());
    group.SetSwCdafStatsEnable(frame.cdaf.has_value());
    for (int i = 0; i < kZ3aaNumHistograms; ++i) group.SetSwHistogramEnable(i, frame.ae.histograms[i].has_value());
    // The switches above serve the statistics and must hold without a shading tuning too, so this
    // return cannot move up.
    if (frame.tuning.lsc == nullptr) return OkStatus();

    // The size is the job's own, not the one in the requirements that the defaults use.
    const LscInputs inputs = {GetBayerPattern(job.requirements), static_cast<uint16_t>(job.bayer_size().width),
                              static_cast<uint16_t>(job.bayer_size().height)};
    LscGainTable table;
    RETURN_IF_ERROR(TranslateLsc(*frame.tuning.lsc, inputs, &group, &table));
    if (group.GetSwLscEnable()) job.WriteTable("lsc_lut", z3aa::kLscLut, table);
    return OkStatus();
  }
};

using Bayer = ShadeletCsrConfigValue;

}  // namespace

// These constants join each struct to its register group. Both Z3aaBlc and Z3aaDg read the same
// tuning but write different groups.
const Z3aaBlock kZ3aaBlc = MakeZ3aaBlock<Z3aaBlc, &Bayer::blc_config>("z3aa-blc", z3aa::kBlcConfig);
const Z3aaBlock kZ3aaLinearization =
    MakeZ3aaBlock<Z3aaLinearization, &Bayer::linearization>("z3aa-linearization", z3aa::kLinearization);
const Z3aaBlock kZ3aaDg = MakeZ3aaBlock<Z3aaDg, &Bayer::dg_config>("z3aa-dg", z3aa::kDgConfig);
const Z3aaBlock kZ3aaGreenImbalance =
    MakeZ3aaBlock<Z3aaGreenImbalance, &Bayer::greenimbalance>("z3aa-green-imbalance", z3aa::kGreenImbalance);
const Z3aaBlock kZ3aaDpc = MakeZ3aaBlock<Z3aaDpc, &Bayer::dpc_config>("z3aa-dpc", z3aa::kDpcConfig);
const Z3aaBlock kZ3aaLsc = MakeZ3aaBlock<Z3aaLsc, &Bayer::lsc_config>("z3aa-lsc", z3aa::kLscConfig);

}  // namespace rezaz
