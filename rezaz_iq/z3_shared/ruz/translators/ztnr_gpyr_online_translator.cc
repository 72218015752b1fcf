/*
 * Turns the tuning and one frame's geometry, bit depth and exposure into register values for the
 * block that builds the luma pyramid. TranslateZtnr checks the widths and counts the levels first,
 * because TranslateGeometry needs that count to tell how much shrinking the pyramid absorbs; the
 * tone table comes last. GetDefaultZtnr fills the same record without a frame, plus a second
 * record that TranslateZtnr does not touch. TranslateZtnr writes field by field, so an error found
 * midway leaves new and earlier values mixed in the record.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_gpyr_online_translator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_geometry.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_tone_curve.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::ZtnrTuning;

constexpr int kSizeWidth = 12;
// One input pixel for each output pixel, with 15 fraction bits.
constexpr int32_t kUnitStep = 32768;

uint32_t SizeWord(int32_t width, int32_t height) { return FieldPair(kSizeWidth, height, width); }

// Short enough that the last output pixel stays inside the input.
uint32_t YdsStep(float ratio, int32_t input, int32_t output) {
  // With 2016 luma pixels in and 1512 out, the ratio 4/3 rounds to 43691. The bound (2015 * 32768)
  // / 1511 is 43697, so 43691 stands.
  const int32_t step = Round(ratio * kUnitStep);
  if (step < kUnitStep) return kUnitStep;
  // The caller has refused outputs of 1 or less, which would divide by zero here. The largest
  // step, 65536, is bit 16 and so needs a field of 17 bits.
  return Field(0, 17, std::min({(input - 1) * kUnitStep / (output - 1), step, 2 * kUnitStep}));
}

// The luma image has half the Bayer resolution. Its downscaler (YDS) follows the pre-scaler.
Status TranslateGeometry(const ZtnrGpyrFrameInputs& inputs, int32_t levels, ZtnrGpRegisters* out) {
  const Rect& crop = inputs.pre_scaler_crop;
  ASSIGN_OR_RETURN(const ItscDownscaling scaling, ComputeItscDownscaling(crop, inputs.pre_scaler_output_size, levels));
  const auto half = [](uint32_t bayer_pixels) -> int32_t { return Field(0, kSizeWidth, bayer_pixels / 2); };
  const Size luma = {half(crop.width()), half(crop.height())};
  out->gp_luma_size = SizeWord(luma.width, luma.height);
  out->gp_luma_offset = SizeWord(half(crop.left()), half(crop.top()));
  out->gp_yds_offset = 0;

  // One enable bit serves both axes, so the larger ratio decides.
  const float ratio = std::max(scaling.ratio_x, scaling.ratio_y);
  out->gp_yds_enable = ratio > 1 && ratio <= 2;
  if (!out->gp_yds_enable) {
    out->gp_yds_output_size = 0;
    out->gp_yds_step_x = out->gp_yds_step_y = kUnitStep;
    return OkStatus();
  }
  // The part of the shrinking that the pyramid absorbs is undone here. A crop 4032 wide that
  // leaves the pre-scaler at 1512 with a factor of 1 counts as 1512 << 1 = 3024 Bayer pixels, or
  // 1512 of luma.
  const Size output = {half(inputs.pre_scaler_output_size.width << scaling.downscaling_comp_factor),
                       half(inputs.pre_scaler_output_size.height << scaling.downscaling_comp_factor)};
  if (output.width <= 1)
    return InvalidArgumentErrorBuilder() << "YDS output width must be greater than 1: " << output.width;
  if (output.height <= 1)
    return InvalidArgumentErrorBuilder() << "YDS output height must be greater than 1: " << output.height;
  out->gp_yds_output_size = SizeWord(output.width, output.height);
  out->gp_yds_step_x = YdsStep(scaling.ratio_x, luma.width, output.width);
  out->gp_yds_step_y = YdsStep(scaling.ratio_y, luma.height, output.height);
  return OkStatus();
}

// How much the tone mapping brightens the darker half.
float ToneGain(const ZtnrGpyrFrameInputs& inputs) {
  if (inputs.input_tet > 0 && inputs.viewfinder_long_tet > 0 && inputs.viewfinder_short_tet > 0) {
    // The shorter of the two exposures counts: a long one of 16 over the smaller of 4 and 8 gives
    // sqrt(4) = 2.
    return ClampGtmGain(
        std::sqrt(inputs.viewfinder_long_tet / std::min(inputs.viewfinder_short_tet, inputs.input_tet)));
  }
  // Averages entries 1 to 63 and leaves out entry 0. The span must hold at least 64 gains, which
  // TranslateZtnr has checked.
  return MeanGtmGain(std::span(inputs.gtm_gains).subspan(1, kZtnrGpyrGtmGainCount / 2 - 1));
}

std::array<uint8_t, 128> ToneTable(float gain) {
  std::array<float, 128> curve;
  FillZtnrToneCurve(gain, curve);
  std::array<uint8_t, 128> table;
  // The rounded value is narrowed to a byte, so the curve must stay within 0 to 255.
  std::ranges::transform(curve, table.begin(), [](float value) { return Round(value); });
  return table;
}

}  // namespace

Status TranslateZtnr(const TuningBlock& block, const ZtnrGpyrFrameInputs& inputs, ZtnrGpRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnr");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kDynamicThenStatic));
  if (inputs.gp_input_resolution.width % 4 != 0) {
    return InvalidArgumentErrorBuilder() << "GPYR input resolution is not % 4 = 0:" << inputs.gp_input_resolution.width;
  }
  if (inputs.pre_scaler_output_size.width % 2 != 0) {
    return InvalidArgumentErrorBuilder() << "ITSC output resolution is not % 2 = 0:"
                                         << inputs.pre_scaler_output_size.width;
  }
  // Fewer than two levels do not stop this translator, whereas the merge translator refuses them.
  const int32_t levels = ComputeZtnrPyramidLevels(inputs.gp_input_resolution, kMaxZtnrPyramidLevels);
  out->gp_bypass = !tuning->enable();
  out->gp_pyramid_level = out->gp_global_motion_level = levels;
  out->gp_bit_depth = Field(0, 4, inputs.ipp_bit_depth);
  out->gp_bayer_type = BayerPatternToZtnrPixelOrder(inputs.bayer_pattern);
  out->gp_aliasing_size_level = 1;
  out->gp_aliasing_flat_shift_threshold = QuantizeFixed(tuning->dynamic_param().aliasing_flat_shift_threshold(), 8, 8);
  RETURN_IF_ERROR(TranslateGeometry(inputs, levels, out));
  // The count must match even when the exposure times shape the curve and the gains go unread.
  if (inputs.gtm_gains.size() != kZtnrGpyrGtmGainCount) {
    return InvalidArgumentErrorBuilder() << "GTM gain size should be " << kZtnrGpyrGtmGainCount;
  }
  out->gp_gamm_tab = ToneTable(ToneGain(inputs));
  return OkStatus();
}

// The luma size is half of a 4032 x 3024 image on each axis. Fields that are not named fall back
// to zero, which leaves the bypass and the YDS off.
Status GetDefaultZtnr(ZtnrGpRegisters* out, ZtnrGpFixedRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultZtnr");
  *out = {
      .gp_pyramid_level = kMaxZtnrPyramidLevels,
      .gp_bit_depth = 14,
      .gp_bayer_type = 1,
      .gp_luma_size = SizeWord(2016, 1512),
      .gp_yds_step_x = kUnitStep,
      .gp_yds_step_y = kUnitStep,
      .gp_aliasing_size_level = 1,
      .gp_global_motion_level = kMaxZtnrPyramidLevels,
      .gp_aliasing_flat_shift_threshold = 30,
      .gp_gamm_tab = ToneTable(1),
  };
  *fixed = {
      .gp_wb_gains_r = 64,
      .gp_wb_gains_g = 128,
      .gp_wb_gains_b = 64,
      .gp_fir_coef = Field(16, 8, 1) | Field(8, 8, 2) | Field(0, 8, 4),
      .gp_fir_norm = 4,
      .gp_gaussian_coefficien = Field(16, 7, kZtnrPyramidFilter.corner) | Field(8, 7, kZtnrPyramidFilter.edge) |
                                Field(0, 7, kZtnrPyramidFilter.center),
      .gp_gaussian_coefficient_shift = kZtnrPyramidFilter.shift,
      .gp_global_motion_radius = 4,
      .gp_global_motion_boundary = Field(8, 8, 24) | Field(0, 8, 14),
      .gp_aliasing_frame_gain = 128,
      .gp_aliasing_flat_scale_threshold = 128,
  };
  return OkStatus();
}

}  // namespace rezaz
