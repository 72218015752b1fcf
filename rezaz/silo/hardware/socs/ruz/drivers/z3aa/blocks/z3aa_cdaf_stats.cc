// The contrast statistics for focusing: filter banks over the luma, summed in a grid and in windows.

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "rezaz/api/math/q_codec.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"

namespace rezaz {
namespace {

using Group = CdafStatsConfigValue;

// Side of one Bayer quad in pixels. Sizes given to the unit in quads are pixel sizes divided by
// this.
constexpr int kPixelPerBayerQuad = 2;
// Used only for the minimum image size in FitAxis.
constexpr int kHorFirConvolutionKernelSize = 17;
// Code for a luma coefficient of 1.0. The four channel codes together must make exactly this sum.
constexpr int kLumaUnity = 64;
constexpr int kDigitalGainUnity = 1024;

// The registers of one of the four recursive filters.
struct IirFields {
  // Pointers to members, so that SetFilters can run one loop over all four filters. The first
  // selects the source in the settings, the others the destinations in the register group.
  CdafStatsConfigV1::IirFilter CdafStatsConfigV1::FilterConfig::* settings;
  std::array<uint32_t, 3> Group::* stage_1_forward;
  std::array<uint32_t, 2> Group::* stage_1_backward;
  std::array<uint32_t, 3> Group::* stage_2_forward;
  std::array<uint32_t, 2> Group::* stage_2_backward;
  int8_t Group::* input_shift;
  uint32_t Group::* coring_threshold;
};
#define IIR_FIELDS(settings, band)                            \
  {&CdafStatsConfigV1::FilterConfig::settings,                \
   &Group::sw_cdaf_stats_##band##_iir_stage_1_forward_coeff,  \
   &Group::sw_cdaf_stats_##band##_iir_stage_1_backward_coeff, \
   &Group::sw_cdaf_stats_##band##_iir_stage_2_forward_coeff,  \
   &Group::sw_cdaf_stats_##band##_iir_stage_2_backward_coeff, \
   &Group::sw_cdaf_stats_##band##_iir_input_shift,            \
   &Group::sw_cdaf_stats_##band##_coring_threshold}
// Each entry carries both its source and its destinations, so the order of entries has no effect.
// The macro pastes the band name into the register names, which is why a band must be spelled as
// it is in the group.
constexpr IirFields kIirFilters[] = {
    IIR_FIELDS(hori_high, horiz_high),
    IIR_FIELDS(hori_mid, horiz_mid),
    IIR_FIELDS(vert_high, vert_high),
    IIR_FIELDS(vert_mid, vert_mid),
};
#undef IIR_FIELDS

// As many as the registers hold.
template <typename Code, size_t kCount>
void Encode(const QCodec& codec, const float* values, std::array<Code, kCount>& codes) {
  // The count comes from the register array, not from the source, so `values` must point to at
  // least kCount floats.
  for (size_t i = 0; i < kCount; ++i) codes[i] = static_cast<Code>(codec.Encode(values[i]));
}

// Start and cell size.
std::pair<int32_t, int32_t> FitAxis(const AxisNames& axis, int32_t start, int32_t cell, int32_t cells, int32_t length,
                                    int32_t subsample_factor) {
  // Start and cell size are kept to whole quads after subsampling: factor 0 aligns to 2 pixels,
  // factor 1 to 4. With factor 1 the image must be longer than 4 * 17 = 68 pixels.
  const int32_t alignment = kPixelPerBayerQuad * (subsample_factor + 1);
  CHECK_GT(length, alignment * kHorFirConvolutionKernelSize) << "The image is smaller than the CDAF filter";
  const auto align = [&](int32_t value) { return value / alignment * alignment; };
  // Clamping comes before aligning. The value is then not negative, so the integer division rounds
  // it down and it stays inside the image.
  start = align(ClampWithWarning("start_", axis.coordinate, start, 0, length - 1));
  cell = align(cell);
  if (start + cell * cells <= length) return {start, cell};
  LOG(WARNING) << fmt::format("CDAF ROI is outside {0} boundary with start_{1} {2}, grid_{3} {4}, cell_{3} {5}.",
                              axis.far_edge, axis.coordinate, start, axis.dimension, cells, cell);
  // The cell shrinks to what fits after the requested start, then the grid is pushed against the
  // far edge. With length 4000, alignment 4, start 1000 and 40 cells of 100, the cell becomes 3000
  // / 40 = 75, aligned to 72, and the start moves to 4000 - 2880 = 1120. A grid of zero cells has
  // already returned above, so the division is defined.
  cell = align((length - start) / cells);
  return {align(length - cells * cell), cell};
}

// Programs the active area, the grid and the windows. The active area runs from its start to the
// far image edges, while the grid is fitted against the whole image, not against the active area.
void SetRegions(Group& group, const CdafStatsConfigV1& settings, Size image) {
  CHECK(settings.active_start_x >= 0 && settings.active_start_x <= image.width);
  CHECK(settings.active_start_y >= 0 && settings.active_start_y <= image.height);
  group.SetSwCdafStatsActiveX(settings.active_start_x);
  group.SetSwCdafStatsActiveY(settings.active_start_y);
  group.SetSwCdafStatsActiveWidth(image.width - settings.active_start_x);
  group.SetSwCdafStatsActiveHeight(image.height - settings.active_start_y);

  // Each axis aligns to its own subsample factor, so x and y may end up on different alignments.
  const auto [x, cell_width] = FitAxis(kHorizontal, settings.start_x, settings.cell_width, settings.grid_width,
                                       image.width, settings.cdaf_flags.hori_lp_subsample_factor);
  const auto [y, cell_height] = FitAxis(kVertical, settings.start_y, settings.cell_height, settings.grid_height,
                                        image.height, settings.cdaf_flags.vert_lp_subsample_factor);
  group.SetSwCdafStatsRoiX(x);
  group.SetSwCdafStatsRoiY(y);
  group.SetSwCdafStatsGridWidth(settings.grid_width);
  group.SetSwCdafStatsGridHeight(settings.grid_height);
  group.SetSwCdafStatsCellWidth(cell_width);
  group.SetSwCdafStatsCellHeight(cell_height);

  // Windows beyond the hardware's number are ignored. The loop still writes every slot, giving
  // unused ones an empty-constructed rectangle, so that no slot keeps an earlier value.
  const int num_windows = std::min<int>(settings.windows.size(), kZ3aaMaxCdafWindows);
  // Windows arrive as fractions of the image and are programmed in quads: 0.25 of a width of 4000
  // is 1000 pixels, hence 500.
  const auto quads = [](float fraction, int32_t length) { return SaturatingCast<int32_t>(fraction * length) >> 1; };
  group.SetSwCdafStatsNumWin(num_windows);
  for (int i = 0; i < kZ3aaMaxCdafWindows; ++i) {
    const RectF window = i < num_windows ? settings.windows[i] : RectF();
    group.SetSwCdafStatsWinX(i, quads(window.left(), image.width));
    group.SetSwCdafStatsWinY(i, quads(window.top(), image.height));
    group.SetSwCdafStatsWinWidth(i, quads(window.width(), image.width));
    group.SetSwCdafStatsWinHeight(i, quads(window.height(), image.height));
  }
}

void SetLuma(Group& group, const CdafStatsConfigV1& settings) {
  const auto [r, gr, gb, b] = settings.luma_coefficients;
  // A wrong sum is only logged, at most once a second, and the coefficients are programmed all the
  // same.
  if (std::abs(r + gr + gb + b - 1) > std::numeric_limits<float>::epsilon())
    LOG_EVERY_N_SEC(ERROR, 1) << "Z3aa cdaf luma coefficients should add up to 1.0.";
  const auto code = [](float coefficient) { return SaturatingCast<uint8_t>(coefficient * kLumaUnity); };
  group.SetSwCdafStatsLumaCoeffR(code(r));
  group.SetSwCdafStatsLumaCoeffGr(code(gr));
  group.SetSwCdafStatsLumaCoeffGb(code(gb));
  // Blue takes the remainder instead of its own conversion, so that rounding in the other three
  // cannot change the total. With codes 13, 22 and 22 it gets 64 - 57 = 7.
  group.SetSwCdafStatsLumaCoeffB(kLumaUnity - code(r) - code(gr) - code(gb));
  group.SetSwCdafStatsLumaDg(SaturatingCast<int32_t>(settings.luma_digital_gain * kDigitalGainUnity));
  group.SetSwCdafStatsGammaEnable(settings.cdaf_flags.gamma_enable);

  // The threshold's number format depends on where saturation is tested, so the position and the
  // threshold have to be written together. Any position other than 1 counts as before gamma.
  const bool after_gamma = settings.cdaf_flags.saturation_position == 1;
  group.SetSwCdafStatsSaturationPosition(after_gamma);
  group.SetSwCdafStatsSaturationThreshold(QCodec(0, after_gamma ? 12 : 15).Encode(settings.saturation_threshold));
}

// Reads the active width and height back from the group, so SetRegions must have run before it.
void SetLowPass(Group& group, const CdafStatsConfigV1& settings) {
  const CdafStatsConfigV1::Flags& flags = settings.cdaf_flags;
  // Width of a band in quads, reduced only if that band passes through the low-pass filter. An
  // active width of 4000 with factor 1 gives 1000 when filtered and 2000 when not.
  const auto width = [&](bool low_pass) {
    return group.GetSwCdafStatsActiveWidth() / kPixelPerBayerQuad / (low_pass ? flags.hori_lp_subsample_factor + 1 : 1);
  };
  group.SetSwCdafStatsVertLpEnable(flags.vert_lp_enable);
  group.SetSwCdafStatsVertLpHighEnable(flags.vert_lp_high_enable);
  group.SetSwCdafStatsVertLpMidEnable(flags.vert_lp_mid_enable);
  group.SetSwCdafStatsVertLpDownsample(flags.vert_lp_subsample_factor);
  // Depends on the factor alone, whereas the widths below also depend on the enable flag of their
  // band.
  group.SetSwCdafStatsHorizDownsampleHeight(group.GetSwCdafStatsActiveHeight() / kPixelPerBayerQuad /
                                            (flags.vert_lp_subsample_factor + 1));
  group.SetSwCdafStatsHorizLpHighEnable(flags.hori_lp_high_enable);
  group.SetSwCdafStatsHorizLpMidEnable(flags.hori_lp_mid_enable);
  group.SetSwCdafStatsHorizLpDownsample(flags.hori_lp_subsample_factor);
  group.SetSwCdafStatsVertHighDownsampleWidth(width(flags.hori_lp_high_enable));
  group.SetSwCdafStatsVertMidDownsampleWidth(width(flags.hori_lp_mid_enable));
  // Copied as they are; unlike the filters in SetFilters, these do not go through a codec.
  group.sw_cdaf_stats_horiz_lp_coeff = settings.cdaf_filter_config.hori_lp;
}

void SetFilters(Group& group, const CdafStatsConfigV1& settings) {
  // The two kinds of filter use different number formats, so a coefficient encoded with the other
  // codec would be scaled wrongly.
  const QCodec fir(59, 4);
  const QCodec iir(49, 14);
  group.SetSwCdafStatsHorizHighFirEnable(settings.cdaf_flags.hori_high_fir_enable);
  group.SetSwCdafStatsHorizMidFirEnable(settings.cdaf_flags.hori_mid_fir_enable);
  group.SetSwCdafStatsHorizHighIirEnable(settings.cdaf_flags.hori_high_iir_enable);
  group.SetSwCdafStatsHorizMidIirEnable(settings.cdaf_flags.hori_mid_iir_enable);
  Encode(fir, settings.cdaf_filter_config.hori_high_fir.data(), group.sw_cdaf_stats_horiz_high_fir_coeff);
  Encode(fir, settings.cdaf_filter_config.hori_mid_fir.data(), group.sw_cdaf_stats_horiz_mid_fir_coeff);
  for (const IirFields& fields : kIirFilters) {
    // Each stage is stored as five floats, three forward coefficients followed by two backward
    // ones, so the backward part starts at index 3.
    constexpr int kFirstBackward = 3;
    const CdafStatsConfigV1::IirFilter& filter = settings.cdaf_filter_config.*fields.settings;
    Encode(iir, &filter.stage_1[0], group.*fields.stage_1_forward);
    Encode(iir, &filter.stage_1[kFirstBackward], group.*fields.stage_1_backward);
    Encode(iir, &filter.stage_2[0], group.*fields.stage_2_forward);
    Encode(iir, &filter.stage_2[kFirstBackward], group.*fields.stage_2_backward);
    group.*fields.input_shift = filter.input_shift;
    group.*fields.coring_threshold = filter.coring_threshold;
  }
}

// Configure turns the settings of a frame into registers and the gamma table. SetTapouts then
// relies on the enable bit that Configure left in the group, so it has to come later.
struct Z3aaCdafStats {
  // The unit never runs on these: a frame that asks for it brings all its settings.
  static void SetDefaults(Group& group, const Z3aaRequirements& requirements) {
    group.SetSwCdafStatsBayerType(requirements.bayer_type);
    group.SetSwCdafStatsActiveWidth(requirements.bayer_input_size.width);
    group.SetSwCdafStatsActiveHeight(requirements.bayer_input_size.height);
    group.SetSwCdafStatsLumaDg(kDigitalGainUnity);
  }

  static Status Configure(Group& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    group.SetSwCdafStatsFrameId(job.record.frame_number);
    // Without CDAF settings only the frame number is recorded, and the enable bit is left as it
    // was.
    if (!frame.cdaf) return OkStatus();
    group.SetSwCdafStatsEnable(true);
    SetRegions(group, *frame.cdaf, job.bayer_size());
    SetLuma(group, *frame.cdaf);
    SetLowPass(group, *frame.cdaf);
    SetFilters(group, *frame.cdaf);

    // Entries that the settings do not fill stay zero. The copy does not check bounds, so the
    // source may hold at most 96 entries. The table is written even if gamma is disabled.
    std::array<uint16_t, 96> gamma{};
    std::ranges::copy(frame.cdaf->gamma_table, gamma.begin());
    job.WriteTable("cdaf_gamma_lut", z3aa::kCdafGammaLut, gamma);
    return OkStatus();
  }

  static Status SetTapouts(Group& group, Z3aaBlockJob& job) {
    group.SetSwCdafTapoutBase(GetTapoutAddress(job.buffers().af_stats, group.GetSwCdafStatsEnable()));
    return OkStatus();
  }
};

}  // namespace

// The header's extern declaration gives this constant external linkage. Without it, a const at
// namespace scope would be local to its source file and the block lists could not link to it.
const Z3aaBlock kZ3aaCdafStats =
    MakeZ3aaBlock<Z3aaCdafStats, &ShadeletCsrConfigValue::cdaf_stats>("z3aa-cdaf-stats", z3aa::kCdafStats);

}  // namespace rezaz
