/*
 * Fills the registers of a raw-image denoiser, either with built-in defaults or from a tuning
 * block and the frame's size, Bayer pattern and white balance. GetDefaultHqdnsB0 writes a complete
 * record; TranslateHqdnsB0 then overwrites the tuned fields on top of it. Both go through
 * ConfigureHqdnsResolution for what depends on the image, and share the small packers for tables,
 * factors and limits. The translation writes as it goes, so an error can leave the record partly
 * updated.
 */
#include "rezaz_iq/z3_shared/ruz/translators/hqdns_online_translator.h"

#include <algorithm>
#include <array>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/bit_field.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/z3_shared/ruz/protos/hqdns_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::HqdnsDynamicParam;
using zeruzeve::brackenfold::HqdnsTuning;

constexpr int kLutPoints = 8;

// No translation touches these values: GetDefaultHqdnsB0 copies them out unchanged, whatever the
// image size or pattern.
constexpr HqdnsConfigRegisters kConfigRegisters = {
    .hqdns_std_lut_shift_g = 0xbbbbbbbb,
    .hqdns_std_lut_shift_rb = 0xbbbbbbbb,
    .hqdns_radthrs_radial_config = 0x511,
    .hqdns_pattern_type = 0x26,
    .hqdns_min_snr_green_config = Field(0, 5, 18) | Field(8, 5, 18) | Field(16, 8, 40),
    .hqdns_min_snr_rb_config = Field(0, 5, 9) | Field(8, 5, 9) | Field(16, 8, 63),
    .hqdns_slope_residual_post = Field(1, 12, 5),
    .hqdns_slope_residual_post_limit = Field(0, 12, 11) | Field(12, 14, 1365),
    .hqdns_radial = Field(8, 8, 64) | Field(16, 12, 32) | Flag(28, true),
    .hqdns_biquad_factor_b_g_low = 16384,
    .hqdns_biquad_factor_b_uv_low = 16384,
    .hqdns_biquad_factor_b_g_high = 16384,
    .hqdns_biquad_factor_b_uv_high = 16384,
    .hqdns_radial_thresh_limit_g = 124000,
    .hqdns_radial_thresh_limit_rb = 124000,
    .hqdns_wwsharp_sum_coeff = 452,
    .hqdns_lc_sq_norm_shifter = 15,
    .hqdns_lc_limit_contrast = 511,
    .hqdns_wwsharp_filter_coeff = Field(0, 10, 1023) | Field(10, 8, 255),
    .hqdns_wwsharp_filter_coeff_1 = Field(0, 10, 1023) | Field(10, 8, 255),
    .hqdns_wwsharp_filter_coeff_3 = Field(0, 10, 255) | Field(10, 8, 63),
    .hqdns_wwsharp_filter_coeff_4 = Field(0, 10, 255) | Field(10, 8, 15),
    .hqdns_wwsharp_filter_coeff_5 = 15,
};

// The size is checked before the first write, so a rejected image leaves the record as it was.
Status ConfigureHqdnsResolution(Size size, std::optional<zeruzeve::BayerPattern> pattern, HqdnsRegisters* out) {
  const int32_t shorter_side = std::min(size.width, size.height);
  if (shorter_side < 32) return InvalidArgumentError("Invalid resolution parameters.");
  constexpr int32_t kSizeClassLimits[] = {486, 686, 972, 1374, 1944, 2748, 3888};
  // Counts the limits below the shorter side, which gives 0 to 7 and so fits the 3-bit field. A
  // 4032 x 3024 image is above six limits and gets 6; a side of exactly 486 still gets 0.
  const int size_class = std::ranges::lower_bound(kSizeClassLimits, shorter_side) - kSizeClassLimits;
  // Without a pattern bit 14 is set and the pixel order falls back to RGGB. The other control bits
  // keep their values, so the defaults must be in place before this.
  SetFlag32<14>(&out->hqdns_controls, !pattern.has_value());
  out->hqdns_pixel_order = BayerPatternToPixelOrder(pattern.value_or(zeruzeve::RGGB));
  out->hqdns_image_size = FieldPair(14, size.width, size.height);
  // The first pixel as seen from the image's centre: -2016 and -1512 for 4032 x 3024.
  out->hqdns_radial_center = Field(0, 15, -(size.width / 2)) | Field(15, 15, -(size.height / 2));
  out->hqdns_binning = Field(0, 14, 1024) | Field(14, 14, 1024) | Field(28, 3, size_class);
  return OkStatus();
}

HqdnsRegisters::StdLut MakeStdLut(const std::array<int32_t, kLutPoints>& y) {
  HqdnsRegisters::StdLut lut = {.x = {0, 64, 128, 256, 640, 1024, 2048, 4095}};
  for (int i = 0; i < kLutPoints; ++i) {
    const int k = std::min(i, kLutPoints - 2);  // the last point has the slope that leads to it
    lut.y[i] = y[i];
    // Slopes have 11 fractional bits. From (0, 2) to (64, 6) it is 4 * 2048 / 64 = 128; a falling
    // curve gives a negative value that wraps to two's complement.
    lut.slope[i] = Round((y[k + 1] - y[k]) * 2048.0f / (lut.x[k + 1] - lut.x[k]));
  }
  return lut;
}

void SetShadingFactor(uint32_t factor, HqdnsRegisters* out) {
  out->hqdns_biquad_factor_a_g_low = out->hqdns_biquad_factor_a_uv_low = factor;
  out->hqdns_biquad_factor_a_g_high = out->hqdns_biquad_factor_a_uv_high = factor;
}

uint32_t Truncated(float value, uint32_t highest) { return std::min(SaturatingCast<uint32_t>(value), highest); }

// Takes red, green, blue but packs green lowest. A code has 4 fractional bits and stops at 63,
// just under 4. The defaults 1.375, 1, 1.375 become 22, 16, 22, together 0x161610.
uint32_t StdFactors(float red, float green, float blue) {
  const auto code = [](float factor) { return Truncated(factor * 16, 63); };
  return Field(0, 6, code(green)) | Field(8, 6, code(red)) | Field(16, 6, code(blue));
}

// The upper field is a reciprocal that goes with the limit: 128 gives 8192 / 128 = 64. A limit of
// 1 gives 8192, which still fits 14 bits, so callers must keep the limit at 1 or more.
uint32_t ResidualLimit(float limit) { return RoundedField(0, 12, limit) | RoundedField(12, 14, 8192 / limit); }

uint32_t LowPasses(float green, float red_blue) { return RoundedField(0, 3, green) | RoundedField(4, 3, red_blue); }

uint32_t ReturnNoise(float factor, float limit) {
  return Field(0, 11, Truncated(factor, 2047)) | Field(11, 12, Truncated(limit, 4095));
}

// These are in the registers' own units.
Status ConfigureHqdnsThresholds(const HqdnsDynamicParam& dynamic, HqdnsRegisters* out) {
  // Guards the division in ResidualLimit and the width of its reciprocal field.
  if (dynamic.residual_limit_reduce() < 1) return InvalidArgumentError("residual_limit_reduce is invalid.");
  const auto pair = [](int width, float low, float high) {
    return RoundedField(0, width, low) | RoundedField(16, width, high);
  };
  // Only bits 12 to 15 are replaced; the other support sizes stay as the defaults set them.
  SetBits32<12, 4>(&out->hqdns_support_sizes, RoundClamped(dynamic.slope_est_support(), 0, 15));
  out->hqdns_radthrs_slope_thresh = pair(10, dynamic.slope_thresh_low(), dynamic.slope_thresh_high());
  out->hqdns_slope_residual = RoundedField(0, 12, dynamic.residual_coring_reduce());
  out->hqdns_slope_residual_limit = ResidualLimit(dynamic.residual_limit_reduce());
  out->hqdns_radthrs_max_slope = pair(10, dynamic.max_slope_low(), dynamic.max_slope_high());
  out->hqdns_lpf_green_config = LowPasses(dynamic.g_lpf_for_g_denoise(), dynamic.rb_lpf_for_g_denoise());
  out->hqdns_lpf_color_config = LowPasses(dynamic.g_lpf_for_rb_denoise(), dynamic.rb_lpf_for_rb_denoise());
  out->hqdns_radthrs_thrs_green = pair(12, dynamic.thres_low_g(), dynamic.thres_high_g());
  out->hqdns_radthrs_thrs_red = pair(12, dynamic.thres_low_r(), dynamic.thres_high_r());
  out->hqdns_radthrs_thrs_blue = pair(12, dynamic.thres_low_b(), dynamic.thres_high_b());
  out->hqdns_return_noise_r = ReturnNoise(dynamic.return_noise_r_factor(), dynamic.return_noise_limit_r());
  out->hqdns_return_noise_g = ReturnNoise(dynamic.return_noise_g_factor(), dynamic.return_noise_limit_g());
  out->hqdns_return_noise_b = ReturnNoise(dynamic.return_noise_b_factor(), dynamic.return_noise_limit_b());
  return OkStatus();
}

}  // namespace

Status TranslateHqdnsB0(const TuningBlock& block, const HqdnsFrameInputs& inputs, HqdnsRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateHqdnsB0");
  // Comes before the bypass decision, so a frame without tuning still gets its geometry.
  RETURN_IF_ERROR(ConfigureHqdnsResolution(inputs.image_resolution, inputs.bayer_pattern, out));
  if (!inputs.apply_tuning) {
    out->hqdns_bypass = 1;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<HqdnsTuning>(block, kStaticThenDynamic));
  const HqdnsDynamicParam& dynamic = tuning->dynamic_param();
  // The tables have exactly kLutPoints entries, so lists of another length are refused before they
  // are quantized.
  if (dynamic.std_lut_y().size() != kLutPoints || dynamic.std_lut_c().size() != kLutPoints) {
    return InvalidArgumentErrorBuilder() << "Invalid input lut size: std_lut_y has " << dynamic.std_lut_y().size()
                                         << " and std_lut_c " << dynamic.std_lut_c().size() << " values";
  }
  if (!inputs.wb) return InvalidArgumentError("Config data doesn't have WB info.");
  const auto [r, gr, gb, b] = *inputs.wb;

  // A disabled tuning only sets the bypass; the remaining registers are still filled, and its data
  // must still be valid.
  out->hqdns_bypass = !tuning->enable();
  out->hqdns_low_power_en = tuning->static_param().enable_low_power();
  // 14 fractional bits, capped at 17 bits: 1.0 becomes 16384, and values from 8 on end at 131071.
  SetShadingFactor(Truncated(dynamic.shading_param_a() * 16384, 131071), out);
  out->hqdns_std_lut_g = MakeStdLut(QuantizeList<kLutPoints>(dynamic.std_lut_y(), 4095));
  out->hqdns_std_lut_rb = MakeStdLut(QuantizeList<kLutPoints>(dynamic.std_lut_c(), 4095));
  // The factors are scaled by the white balance gains, green by the mean of its two. A red gain of
  // 2 and a factor of 1.25 give 2.5, coded as 40.
  out->hqdns_std_factors =
      StdFactors(r * dynamic.std_factor_r(), dynamic.std_factor_g() * (gr + gb) / 2, b * dynamic.std_factor_b());
  return ConfigureHqdnsThresholds(dynamic, out);
}

Status GetDefaultHqdnsB0(Size image_resolution, std::optional<zeruzeve::BayerPattern> bayer_pattern,
                         HqdnsRegisters* out, HqdnsConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultHqdnsB0");
  const HqdnsRegisters::StdLut lut = MakeStdLut({2, 6, 8, 11, 16, 20, 28, 39});
  *out = {
      .hqdns_controls = 0x3fef,
      .hqdns_std_factors = StdFactors(1.375f, 1, 1.375f),
      .hqdns_support_sizes = 0x88880,
      .hqdns_radthrs_slope_thresh = FieldPair(10, 8, 64),
      .hqdns_slope_residual = 16,
      .hqdns_slope_residual_limit = ResidualLimit(128),
      .hqdns_lpf_green_config = LowPasses(3, 4),
      .hqdns_lpf_color_config = LowPasses(4, 4),
      .hqdns_radthrs_thrs_green = FieldPair(12, 19, 16),
      .hqdns_radthrs_thrs_red = FieldPair(12, 77, 64),
      .hqdns_radthrs_thrs_blue = FieldPair(12, 77, 64),
      .hqdns_return_noise_r = ReturnNoise(16, 64),
      .hqdns_return_noise_g = ReturnNoise(16, 64),
      .hqdns_return_noise_b = ReturnNoise(16, 64),
      .hqdns_std_lut_g = lut,
      .hqdns_std_lut_rb = lut,
  };
  // This and the resolution call must follow the assignment of the record, which zeroes each field
  // it does not name.
  SetShadingFactor(40000, out);
  *config = kConfigRegisters;
  return ConfigureHqdnsResolution(image_resolution, bayer_pattern, out);
}

}  // namespace rezaz
