/*
 * Works out the registers from which the block estimates noise for each pixel of one pyramid
 * level. The tuning's noise scales, the gamma curve and the tone mapping gains merge into one
 * lookup table by tone; the colour matrix gives the channel weights, the shading tables a cropped
 * gain grid, and the noise model two scaled coefficients. TranslateZtnr checks the inputs before
 * it follows their pointers, and sets the target level before the shading step, which reads it
 * back from the record. Once it has begun to write, an error leaves the record partly updated.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_noise_map_online_translator.h"

#include <algorithm>
#include <array>
#include <span>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_matrix.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_geometry.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_tone_curve.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_table_geometry.h"

namespace rezaz {
namespace {

using zeruzeve::LscTables;
using zeruzeve::brackenfold::GammaTuning;
using zeruzeve::brackenfold::RgbYuvConversionTuning;
using zeruzeve::brackenfold::ZtnrTuning;
using Values = google::protobuf::RepeatedField<float>;
using ToneTable = std::array<float, kZtnrNoiseLutSize>;

// A gain of 1 with 12 fraction bits; the 16-bit entries reach just below 16.
constexpr int32_t kUnitShadingGain = 4096;

// Takes the place of the rounded InverseToneCurve in the default table and keeps to the same
// bounds, 1 to 255.
constexpr std::array<uint8_t, kZtnrNoiseLutSize> kDefaultInverseTone = {
    1,   1,   1,   2,   2,   2,   2,   3,   3,   3,   3,   4,   4,   4,   4,   4,   5,   5,   5,   6,   6,   6,
    7,   7,   7,   8,   8,   8,   9,   9,   9,   10,  10,  11,  11,  11,  12,  12,  13,  13,  13,  14,  14,  15,
    15,  15,  16,  16,  17,  18,  18,  18,  19,  19,  20,  20,  21,  22,  22,  23,  23,  24,  24,  25,  26,  26,
    27,  27,  28,  28,  29,  30,  30,  31,  32,  32,  33,  34,  34,  35,  36,  36,  37,  38,  39,  40,  40,  41,
    42,  42,  43,  44,  45,  46,  46,  47,  48,  48,  49,  50,  51,  52,  53,  54,  54,  55,  56,  57,  58,  59,
    60,  60,  61,  62,  63,  64,  65,  66,  67,  68,  69,  70,  71,  72,  73,  74,  75,  76,  76,  77,  79,  80,
    81,  82,  83,  84,  85,  86,  87,  88,  89,  90,  91,  92,  93,  94,  95,  97,  98,  99,  100, 101, 102, 103,
    105, 106, 107, 108, 109, 111, 112, 113, 114, 115, 117, 118, 119, 120, 121, 123, 124, 125, 127, 128, 129, 131,
    132, 133, 135, 136, 137, 139, 140, 141, 143, 144, 145, 147, 148, 149, 151, 152, 153, 155, 157, 158, 159, 161,
    162, 163, 165, 167, 168, 169, 171, 173, 174, 175, 177, 179, 180, 181, 183, 185, 186, 187, 189, 191, 193, 194,
    195, 197, 199, 201, 202, 203, 205, 207, 209, 210, 211, 213, 215, 217, 219, 220, 221, 223, 225, 227, 229, 231,
    232, 233, 235, 237, 239, 241, 243, 245, 246, 247, 249, 251, 253, 255,
};

Status CheckInputs(const ZtnrNmapFrameInputs& inputs) {
  // Has to pass before TranslateZtnr dereferences any of these.
  if (!inputs.ccm || !inputs.gamma || !inputs.wb || !inputs.lsc_tables || !inputs.rgb2yuv || inputs.gtm_gain.empty()) {
    return InvalidArgumentError("Inputs contain nullptr!");
  }
  if (inputs.gp_input_resolution == Size{}) return InvalidArgumentError("gp_input_resolution is zero");
  if (inputs.pre_scaler_output_size == Size{}) return InvalidArgumentError("pre_scaler_output_size is zero");
  if (inputs.pre_scaler_crop.width() == 0 && inputs.pre_scaler_crop.height() == 0)
    return InvalidArgumentError("pre_scaler_crop is invalid");
  // BuildZtnrNoiseLut reads one gain for each table entry, and InverseToneCurve takes a subspan,
  // which would be undefined on a shorter list.
  return RequireValues("gtm_gain", inputs.gtm_gain.size(), kZtnrNoiseLutSize);
}

// What each raw channel's variance adds to that of the luma. Matrices that keep grey have inverses whose rows add up to
// 1; so does what stands in for a missing one.
Status InvertZtnrNoiseCcm(const ColorMatrixArray& ccm, const Values& rgb2yuv, ZtnrNoiseMapRegisters* out) {
  // The first three coefficients are the luma row; the others are not used.
  RETURN_IF_ERROR(RequireValues("rgb2yuv_coefficients", rgb2yuv.size(), 3));
  const ColorMatrixArray inverse = InvertColorMatrix(ccm).value_or(kIdentityColorMatrix);
  const auto code = [](float value) { return Field(0, 13, RoundClamped(value * 256, -8192, 8191)); };
  const std::array colors = {&out->msa_nm_color_coef_r, &out->msa_nm_color_coef_g, &out->msa_nm_color_coef_b};
  const std::array totals = {&out->msa_nm_total_coef_r, &out->msa_nm_total_coef_g, &out->msa_nm_total_coef_b};
  for (int channel = 0; channel < 3; ++channel) {
    float color = 0;
    float inverse_row_sum = 0;
    for (int i = 0; i < 3; ++i) {
      // The matrix is stored by rows, so this walks down the raw channel's column: its share in
      // each corrected colour, times that colour's share in luma. Variances of independent noise
      // add up with squared weights, hence the square below. A single weight of 0.5 gives 0.25,
      // coded as 64.
      const float weight = rgb2yuv[i] * ccm[3 * i + channel];
      color += weight * weight;
      // In the inverse, the raw channel is a row instead. The row's sum is the raw level behind a
      // corrected grey of 1, so the total coefficient is the colour coefficient scaled by that
      // level. With a sum of 1 the two registers are equal.
      inverse_row_sum += inverse[3 * channel + i];
    }
    *colors[channel] = code(color);
    *totals[channel] = code(color * inverse_row_sum);
  }
  return OkStatus();
}

// The tuning has a gain for every eighth tone; the last segment goes on to the end.
StatusOr<ToneTable> ExpandNoiseScales(const Values& gains) {
  constexpr int kSpacing = 8;
  RETURN_IF_ERROR(RequireValues("noise_scale_gains", gains.size(), kZtnrNoiseLutSize / kSpacing));
  ToneTable scales;
  for (int i = 0; i < kZtnrNoiseLutSize; ++i) {
    // Tone 20 lies halfway between gains 2 and 3. With 32 gains the last segment is 30, so tone
    // 255 gets t = 15 / 8 = 1.875 and is extrapolated beyond gain 31. Stopping at size - 2 keeps
    // segment + 1 inside the list.
    const int segment = std::min(i / kSpacing, gains.size() - 2);
    const float t = static_cast<float>(i - kSpacing * segment) / kSpacing;
    scales[i] = (1 - t) * gains[segment] + t * gains[segment + 1];
  }
  return scales;
}

// Multiplies each tone's scale by the gamma curve's output over its input.
Status ApplyGammaGains(const Values& x, const Values& y, ToneTable& scales) {
  // The points of the curve are x and y pairs in units of 1. There must be at least one y and an x
  // for each; surplus x values are ignored.
  for (const int size : {y.size(), x.size()}) {
    if (size > kZtnrNoiseLutSize)
      return InvalidArgumentErrorBuilder() << "It is not expected to have larger gamma index: " << size;
  }
  RETURN_IF_ERROR(RequireValues("gamma_g", y.size(), 1));
  RETURN_IF_ERROR(RequireValues("gamma_x", x.size(), y.size()));
  // This keeps the tone indices below within the table: an x of 1 gives tone 256, where the loop
  // has nothing left to do. NaN fails both comparisons and is refused too.
  if (!std::ranges::all_of(x, [](float input) { return input >= 0 && input <= 1; }))
    return InvalidArgumentError("gamma_x has a value outside 0 to 1.");

  constexpr float kTones = kZtnrNoiseLutSize;
  for (int k = 0; k < y.size(); ++k) {
    const bool is_last = k + 1 == y.size();
    // Positions are cut down to whole tones. After the last point the curve runs in a straight
    // line to full output at tone 256.
    const int first = x[k] * kTones;
    const int end = is_last ? kTones : x[k + 1] * kTones;
    const float y_end = is_last ? kTones : y[k + 1] * kTones;
    if (first == 0) continue;
    // Equal or falling neighbours make this loop empty, so end - first is never zero inside it.
    // For points (0.25, 0.5) and (0.5, 0.75), tone 96 has t = 0.5 and an output of 160, so its
    // scale grows by 160 / 96 = 1.67.
    for (int tone = first; tone < end; ++tone) {
      const float t = static_cast<float>(tone - first) / (end - first);
      const float output = (1.0 - t) * y[k] * kTones + t * y_end;
      scales[tone] = scales[tone] * output / tone;
    }
  }
  // Output over input has no value at tone 0, so the first point's ratio is used. If that point
  // has x = 0, its y is taken, or 1 if y is zero as well.
  scales[0] = x[0] != 0 ? y[0] / x[0] : y[0] != 0 ? y[0] : 1;
  return OkStatus();
}

// From a tone of the pyramid back to the linear one.
ToneTable InverseToneCurve(std::span<const float> gtm_gain) {
  ToneTable curve;
  // The mean covers gains 1 to 127, the darker half without entry 0.
  FillZtnrToneCurve(MeanGtmGain(gtm_gain.subspan(1, kZtnrNoiseLutSize / 2 - 1)), curve);
  ToneTable inverse;
  // Tones below the start of the curve are not reached by the loop and keep this 1.
  inverse.fill(1);
  for (int linear = 0; linear + 1 < kZtnrNoiseLutSize; ++linear) {
    // The curve's values become indices, so they must lie within 0 to 255. If the curve goes from
    // 10 at linear 4 to 14 at linear 5, tones 10 to 14 get 4, 4.25, 4.5, 4.75 and 5. Where the
    // curve is flat, the later linear tone overwrites the earlier one and the inner loop does not
    // run, which avoids a division by zero.
    const int from = curve[linear];
    const int to = curve[linear + 1];
    inverse[from] = linear;
    for (int tone = from + 1; tone <= to; ++tone)
      inverse[tone] = linear + static_cast<float>(tone - from) / (to - from);
  }
  // Pins the end even if the curve stops short of the last tone.
  inverse.back() = kZtnrNoiseLutSize - 1;
  return inverse;
}

// The scales must be expanded before the gamma gains multiply them in place. Both factors of the
// gain are then squared together, because variance grows with the square of a gain.
Status BuildZtnrNoiseLut(const Values& noise_scale_gains, const GammaTuning& gamma, std::span<const float> gtm_gain,
                         ZtnrNoiseMapRegisters* out) {
  ASSIGN_OR_RETURN(ToneTable scales, ExpandNoiseScales(noise_scale_gains));
  RETURN_IF_ERROR(ApplyGammaGains(gamma.static_param().gamma_x(), gamma.dynamic_param().gamma_g(), scales));
  const ToneTable inverse = InverseToneCurve(gtm_gain);
  for (int i = 0; i < kZtnrNoiseLutSize; ++i) {
    const float gain = ClampGtmGain(gtm_gain[i]) * scales[i];
    // A tone gain of 2 with a scale of 1.5 stores 9. Gains of 256 and more saturate at 65535, and
    // neither half of the word falls below 1.
    out->msa_nm_noise_lut_sram_data[i] =
        FieldPair(16, RoundClamped(gain * gain, 1, 65535), RoundClamped(inverse[i], 1, 255));
  }
  return OkStatus();
}

// Intervals of the shading grid for each pixel of the map's level, × 32768.
void TranslateShadingStep(const ZtnrNmapFrameInputs& inputs, const ItscDownscaling& scaling,
                          ZtnrNoiseMapRegisters* out) {
  constexpr int32_t kUnit = 32768;
  const float larger = std::max(scaling.ratio_x, scaling.ratio_y);
  const bool is_scaled = larger > 1 && larger < 2;
  const auto step = [&](int intervals, float pixels, float ratio) {
    // Reads the target level from the record, so the caller must have set it. An image 4032 wide
    // has 252 pixels at level 4.
    const float level_pixels = pixels / (1 << out->msa_nm_target_level);
    // With 16 intervals over 252 pixels this is 32768 * 16 / 252 = 2080, with the fraction
    // dropped.
    if (!is_scaled) return SaturatingCast<int32_t>(kUnit * intervals / level_pixels);
    // The ratio is rounded to 15 fraction bits first and held below 2. At a ratio of 1.5 the same
    // 16 intervals give 49152 * 16 / 252, rounded to 3121.
    return Round(RoundClamped(ratio * kUnit, kUnit, 2 * kUnit - 1) * intervals / level_pixels);
  };
  out->msa_nm_lsc_scale = FieldPair(16, step(kZtnrShadingWidth - 1, inputs.gp_input_resolution.width, scaling.ratio_x),
                                    step(kZtnrShadingHeight - 1, inputs.gp_input_resolution.height, scaling.ratio_y));
  out->msa_nm_lsc_offset = is_scaled ? FieldPair(16, inputs.pre_scaler_crop.left(), inputs.pre_scaler_crop.top()) : 0;
}

// Accepts the block's own grid or one with exactly twice as many intervals: n points have n - 1
// intervals, so the finer grid has 2n - 1 points. Other sizes are refused, not resampled.
StatusOr<LscTables> ToNoiseMapGrid(const LscTables& tables) {
  const Size size = {tables.width(), tables.height()};
  if (size == Size{kZtnrShadingWidth, kZtnrShadingHeight}) return tables;
  if (size != Size{2 * kZtnrShadingWidth - 1, 2 * kZtnrShadingHeight - 1}) {
    return InvalidArgumentErrorBuilder() << "Shading table is wrong to use! width height: " << size.width << " "
                                         << size.height;
  }
  LscTables halved;
  RETURN_IF_ERROR(LscDownsample2x(tables, &halved)) << "LscDownsample2x has some problem!";
  return halved;
}

// `radial_gain` says how much of the correction counts: 0 none, 1 all.
Status ConvertZtnrNoiseMapShading(Size image, const Rect& crop, const LscTables& lsc_tables, ZtnrNoiseMapRegisters* out,
                                  float radial_gain) {
  // The grid is brought to the block's size before the crop, and the loop below counts on the
  // cropped tables having that size as well.
  ASSIGN_OR_RETURN(const LscTables whole, ToNoiseMapGrid(lsc_tables));
  if (crop.right() > image.width) {
    return InvalidArgumentErrorBuilder() << "Shading table will get wrong lsc crop! input width: " << image.width
                                         << " itsc crop left" << crop.left() << " itsc crop width" << crop.width();
  }
  if (crop.bottom() > image.height) {
    return InvalidArgumentErrorBuilder() << "Shading table will get wrong lsc crop! input height: " << image.height
                                         << " itsc crop top" << crop.top() << " itsc crop height" << crop.height();
  }
  ASSIGN_OR_RETURN(const RegionOfInterest roi, MakeRegionOfInterest(image, crop));
  LscTables cropped;
  RETURN_IF_ERROR(LscCrop(roi, whole, &cropped)) << "LscCrop has an error";
  const auto code = [&](float gain) {
    // A gain of 3 at a radial gain of 0.5 becomes 2, stored as 8192. At 0 the entries are 4096,
    // whatever the table holds.
    return RoundClamped((radial_gain * (gain - 1) + 1) * kUnitShadingGain, 0, 65535);
  };
  const auto [r, gr, gb, b] = ChannelsOf(cropped);
  for (int i = 0; i < kZtnrShadingWidth * kZtnrShadingHeight; ++i) {
    out->msa_nm_lsc_gain_sram_data_r[i] = code(r->data()[i]);
    // The block has one green table, so the two greens are averaged.
    out->msa_nm_lsc_gain_sram_data_g[i] = code((gr->data()[i] + gb->data()[i]) / 2);
    out->msa_nm_lsc_gain_sram_data_b[i] = code(b->data()[i]);
  }
  return OkStatus();
}

// coefficient = mantissa / 2 ^ (8 + shift), with the mantissa's ninth bit set where a shift allows it.
void EncodeNoiseCoefficient(double coefficient, uint32_t& mantissa, uint32_t& shift) {
  constexpr uint32_t kLongestShift = 30;
  // Doubles the coefficient until its rounded mantissa reaches 256, for the best precision. 0.01
  // starts at 3 and stops at shift 7 with 328, as 328 / 32768 is about 0.01001. Zero never reaches
  // 256 and ends at shift 30 with mantissa 0; coefficients of 2 and more saturate at 511 with
  // shift 0.
  for (shift = 0;; ++shift, coefficient *= 2) {
    mantissa = RoundClamped(coefficient * 256, 0, 511);
    if (mantissa >= 256 || shift == kLongestShift) return;
  }
}

// The greens share one field, by their mean. Eight fraction bits of ten leave room for gains below
// 4; a gain of 2 is 512.
uint32_t WhiteBalanceWord(const WhiteBalanceGainArray& wb) {
  const auto [r, gr, gb, b] = wb;
  return PackWords<3>(
      std::array{QuantizeFixed(r, 10, 8), QuantizeFixed((gr + gb) / 2, 10, 8), QuantizeFixed(b, 10, 8)})[0];
}

}  // namespace

Status TranslateZtnr(const TuningBlock& block, const ZtnrNmapFrameInputs& inputs, ZtnrNoiseMapRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnr");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kDynamicThenStatic));
  RETURN_IF_ERROR(CheckInputs(inputs));
  constexpr TuningChecks kConversionChecks = {.wrong_type = "rgb2yuv can't be parsed to RgbYuvConversionTuning."};
  constexpr TuningChecks kGammaChecks = {.wrong_type = "gamma can't be parsed to GammaTuning."};
  ASSIGN_OR_RETURN(const auto* conversion, GetTuning<RgbYuvConversionTuning>(*inputs.rgb2yuv, kConversionChecks));
  ASSIGN_OR_RETURN(const auto* gamma, GetTuning<GammaTuning>(*inputs.gamma, kGammaChecks));
  // The last step that can fail before the record is written.
  ASSIGN_OR_RETURN(const ItscDownscaling scaling,
                   ComputeItscDownscaling(inputs.pre_scaler_crop, inputs.pre_scaler_output_size,
                                          tuning->static_param().num_pyramid_levels()));

  const auto& dynamic = tuning->dynamic_param();
  out->msa_nm_bypass = !tuning->enable();
  // A halving absorbed by the pyramid moves the map from level 4 to level 5.
  out->msa_nm_target_level = kZtnrNoiseMapLevel + scaling.downscaling_comp_factor;
  out->msa_nm_noise_scale = QuantizeFixed(dynamic.noise_scale(), 12, 8);
  out->msa_nm_wb_gains = WhiteBalanceWord(*inputs.wb);
  RETURN_IF_ERROR(InvertZtnrNoiseCcm(*inputs.ccm, conversion->static_param().rgb2yuv_coefficients(), out));
  RETURN_IF_ERROR(BuildZtnrNoiseLut(dynamic.noise_scale_gains(), *gamma, inputs.gtm_gain, out));
  // Must follow the target level above, which it divides by.
  TranslateShadingStep(inputs, scaling, out);
  RETURN_IF_ERROR(ConvertZtnrNoiseMapShading(inputs.gp_input_resolution, inputs.pre_scaler_crop, *inputs.lsc_tables,
                                             out, dynamic.radial_gain()))
      << "Shading tables are something wrong";
  EncodeNoiseCoefficient(inputs.noise_model[0], out->msa_nm_slope_int, out->msa_nm_slope_downshift);
  EncodeNoiseCoefficient(inputs.noise_model[1], out->msa_nm_offset_int, out->msa_nm_offset_downshift);
  return OkStatus();
}

// These values describe a neutral frame: unit white balance, unit shading gains, and total
// coefficients equal to the colour ones, as for a matrix that keeps grey. The noise scale of 256
// is 1 with eight fraction bits. The slope is 356 / 2 ^ 25 and the offset 442 / 2 ^ 27, in the
// form that EncodeNoiseCoefficient writes.
Status GetDefaultZtnr(ZtnrNoiseMapRegisters* out, ZtnrNoiseMapFixedRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultZtnr");
  *out = {
      .msa_nm_target_level = kZtnrNoiseMapLevel,
      .msa_nm_lsc_scale = FieldPair(16, 2080, 2080),  // of an image of 4032 x 3024
      .msa_nm_wb_gains = WhiteBalanceWord({1, 1, 1, 1}),
      .msa_nm_color_coef_r = 47,
      .msa_nm_color_coef_g = 116,
      .msa_nm_color_coef_b = 20,
      .msa_nm_total_coef_r = 47,
      .msa_nm_total_coef_g = 116,
      .msa_nm_total_coef_b = 20,
      .msa_nm_noise_scale = 256,
      .msa_nm_slope_int = 356,
      .msa_nm_slope_downshift = 17,
      .msa_nm_offset_int = 442,
      .msa_nm_offset_downshift = 19,
  };
  // The squared gain is 1 for every tone, so the default table leaves the noise unscaled.
  for (int i = 0; i < kZtnrNoiseLutSize; ++i)
    out->msa_nm_noise_lut_sram_data[i] = FieldPair(16, 1, kDefaultInverseTone[i]);
  out->msa_nm_lsc_gain_sram_data_r.fill(kUnitShadingGain);
  out->msa_nm_lsc_gain_sram_data_g.fill(kUnitShadingGain);
  out->msa_nm_lsc_gain_sram_data_b.fill(kUnitShadingGain);
  *fixed = {.msa_nm_lsc_size = FieldPair(8, kZtnrShadingWidth, kZtnrShadingHeight),
            .msa_nm_lsc_stride = kZtnrShadingWidth};
  return OkStatus();
}

}  // namespace rezaz
