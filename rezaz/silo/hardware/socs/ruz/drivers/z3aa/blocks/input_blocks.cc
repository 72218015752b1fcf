// The head of the Bayer path: where the frame comes from, and the fusion of zig-zag HDR exposures, which is never used.

#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"

namespace rezaz {
namespace {

// Sets `count` bits starting at bit `first`: Bits(2, 3) is 7 << 2, or 28. The shift needs a count
// below 64.
constexpr uint64_t Bits(int first, int count = 1) { return ((uint64_t{1} << count) - 1) << first; }

// A bit for each of the interfaces through which this frame writes to memory.
uint64_t ComputeActiveIfs(const ShadeletCsrConfigValue& bayer) {
  // The two chip revisions number some interfaces differently. A row that gives one mask uses it
  // for both, because `pro` falls back to `b0`; flicker stats are bit 21 on either. Post-LSC AE
  // stats are bit 33 on B0 but bit 37 on Pro. A mask of 0 marks an interface that the revision has
  // no bit for, as with pre-LSC AE on B0.
  const struct {
    bool active;
    uint64_t b0;
    uint64_t pro = b0;
  } interfaces[] = {
      {bayer.rgb_tapout.GetSwRgbTapoutEnable(), Bits(2, 3)},
      {bayer.awb_stats.GetSwAwbStatsEnable(), Bits(15)},
      {bayer.lsc_stats.GetSwLscStatsEnable(), Bits(17)},
      {bayer.histogram[0].GetSwHistogramEnable(), Bits(18)},
      {bayer.histogram[1].GetSwHistogramEnable(), Bits(19)},
      {bayer.histogram[2].GetSwHistogramEnable(), Bits(20)},
      {bayer.flicker_stats.GetSwFlickerStatsEnable(), Bits(21)},
      {bayer.cdaf_stats.GetSwCdafStatsEnable(), Bits(22, 10), Bits(22, 10) | Bits(33, 4)},
      {bayer.post_lsc_ae_stats.GetSwAeStatsEnable(), Bits(33), Bits(37)},
      {bayer.sparse_pd.GetSwSparsePdEnable(), Bits(34, 2), Bits(38, 2)},
      {bayer.wbg_bds_motion.motion_metering.GetSwMotionMeteringEnable(), Bits(36), Bits(40)},
      {bayer.uae_stats.GetSwUaeStatsEnable(), Bits(37), 0},
      {bayer.pre_lsc_ae_stats.GetSwAeStatsEnable(), 0, Bits(41)},
      {!bayer.bilateral_grid_stat.GetSwBilateralGridStatBypass(), Bits(38), Bits(42)},
  };
  uint64_t mask = 0;
  for (const bool pro = IsZ3aaPro(); const auto& row : interfaces) {
    if (row.active) mask |= pro ? row.pro : row.b0;
  }
  // Each YUV output owns three bits from bit 6 on, one per plane, and uses as many as its format
  // has planes. Output 1 with two planes sets bits 9 and 10.
  for (int i = 0; i < kZ3aaNumYuvOutputs; ++i) {
    if (!bayer.csc.GetSwCscEnable() || !bayer.scaler.GetSwInputScale(i)) continue;
    const auto format = static_cast<Z3aaYuvFormat>(bayer.output_formatter[i].GetSwOutputFormatterFormFormat());
    mask |= Bits(6 + 3 * i, GetNumPlanes(format));
  }
  return mask;
}

struct Z3aaZzhdr {
  static void SetDefaults(ZzhdrConfigValue& group, const Z3aaRequirements& requirements) {
    group.SetSwT1ShortExposure(true);
    group.SetSwZzhdrType(11);
    group.SetSwPicWidth(requirements.bayer_input_size.width);
    group.SetSwPicHeight(requirements.bayer_input_size.height);
    group.SetSwT1Gain(256);
    group.SetSwT2Gain(32);
    group.SetSwNormGain(256);
    group.sw_saturation_lut = {2048, 3072, 3328, 3584};
    group.sw_motion_lut = {4, 8, 10, 12};
    group.SetSwMotionOffset(4096);
    group.SetSwBayerType(requirements.bayer_type);
  }

  static Status Configure(ZzhdrConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob&) {
    // The one setting here that depends on the frame: it follows whether the frame asks for an AE
    // grid before LSC. The rest stays as SetDefaults left it.
    group.SetSwPreLscAeStatsEnable(frame.ae.pre_lsc_grid.has_value());
    return OkStatus();
  }
};

struct Z3aaInput {
  static void SetDefaults(FrameConfigValue& group, const Z3aaRequirements& requirements) {
    const auto [width, height] = requirements.bayer_input_size;
    group.SetSwBayerEnable(requirements.bayer_pipeline_enabled);
    // The image comes either from the PDP or from memory. Both this flag and the size below derive
    // from the same requirement, so they can't disagree; without DMA the size is 0.
    group.SetSwPdpInputEn(!requirements.bayer_input_dma);
    group.SetSwFrameInSize(requirements.bayer_input_dma ? requirements.bayer_input_buffer_size : 0);
    group.SetSwPicWidth(width);
    group.SetSwPicHeight(height);
    group.SetSwFramePfWidth(width);
    group.SetSwFramePfHeight(height);
    // One more than the padding, so 4 bits of padding give a shift of 5.
    group.SetSwFramePfShift(requirements.bayer_msb_padding + 1);
    group.SetSwBayerDroppedRows(10);
    group.SetSwBayerDummyRows(GetZ3aaLmpConstants().bayer_dummy_rows);
  }

  static Status Configure(FrameConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    // Z3aaSparsePd tests the same frame flag for its own group, which keeps the two enables in
    // step.
    group.SetSwSparsePdEnable(frame.sparse_pd_enabled);
    return ConfigureFromRegisters(group, job);
  }

  static Status ConfigureFromRegisters(FrameConfigValue& group, Z3aaBlockJob& job) {
    group.SetSwFrameInBase(job.record.input.address);
    // Reads the other blocks' groups as they stand now, so each block that switches an interface
    // on, or picks a YUV format, must be configured before this one. Otherwise its writes would be
    // absent from the mask.
    group.SetSwActiveIfs(ComputeActiveIfs(job.record.values.bayer));
    return OkStatus();
  }
};

}  // namespace

const Z3aaBlock kZ3aaZzhdr = MakeZ3aaBlock<Z3aaZzhdr, &ShadeletCsrConfigValue::zzhdr>("z3aa-zzhdr", z3aa::kZzhdr);
const Z3aaBlock kZ3aaInput =
    MakeZ3aaBlock<Z3aaInput, &ShadeletCsrConfigValue::frame_config>("z3aa-input", z3aa::kFrameConfig);

}  // namespace rezaz
