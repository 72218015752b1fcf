#include "rezaz_iq/z3_shared/ruz/translators/stk_online_translator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <string_view>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/stk_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_matrix.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::RgbYuvConversionStaticParam;
using zeruzeve::brackenfold::RgbYuvConversionTuning;
using zeruzeve::brackenfold::StkDynamicParam;
using zeruzeve::brackenfold::StkTuning;
using Values = google::protobuf::RepeatedField<float>;
using Strengths = StkRegisters::Strengths;

constexpr int kCurvePoints = 31;
constexpr int32_t kFullScale = 16383;

constexpr std::array<uint16_t, kCurvePoints> kForwardGammaInputs = {
    0,    273,  546,  819,  1092, 1365, 1638, 1911,  2185,  2731,  3277,  3823,  4369,  4915,  5461,  6007,
    6554, 7100, 7646, 8192, 8738, 9284, 9830, 10377, 10923, 11469, 12015, 13107, 14199, 16382, 16383,
};
constexpr std::array<uint16_t, kCurvePoints> kInverseGammaInputs = {
    0,    1057, 1586,  2114,  2643,  3171,  3700,  4228,  4757,  5285,  5814,  6342,  6871,  7399,  7928,  8456,
    8985, 9513, 10042, 10570, 11099, 11627, 12156, 12684, 13213, 13741, 14270, 14798, 15327, 16382, 16383,
};

// 31 evenly spaced points, and then the step to the last.
constexpr std::array<uint16_t, kCurvePoints + 1> EvenPoints(uint16_t spacing) {
  std::array<uint16_t, kCurvePoints + 1> points;
  for (int i = 0; i < kCurvePoints; ++i) points[i] = spacing * i;
  points[kCurvePoints] = 4096;
  return points;
}

// All others are 0.
constexpr StkConfigRegisters kConfigRegisters = {
    .stk_radial_cfg = 0x1,
    .stk_gain_config = 0x5,
    .stk_filters_config = 0x3,
    .stk_filtersweights_param0 = 0x432,
    .stk_filterweights_param1 = 0x111,
    .stk_filterweights_param2 = 0x665,
    .stk_filterweights_param3 = 0x654,
    .stk_h_nr_en = 0x1f,
    .stk_v_nr_en = 0x3,
    .stk_v_guided_eps_0 = Field(0, 12, 30) | Field(12, 12, 30),
    .stk_v_guided_eps_1 = 30,
    .stk_output_config = 0xf,
    .stk_add_en = 0x3,
    .stk_hf_u_coring_th = 1,
    .stk_hf_v_coring_th = 1,
    .stk_vert_filter_length = FieldPair(14, 16, 15),
    .stk_iir_two_coef_en = 1,
    .stk_wluma_x_pnts_tbl = EvenPoints(128),
    .stk_drc_gain_x_pnts_tbl = EvenPoints(2048),
    .stk_drc_gain_y_pnts_tbl = {64, 64, 64, 57, 51, 47, 43, 39, 37, 34, 32, 30, 28, 27, 26, 24,
                                23, 22, 21, 20, 20, 19, 18, 18, 17, 17, 16, 16, 15, 15, 14, 0},
};

StatusOr<const RgbYuvConversionStaticParam*> GetConversion(const StkFrameInputs& inputs) {
  constexpr std::string_view kMissing = "GetDefault: Input is null pointer!";
  if (inputs.rgb_yuv_conversion == nullptr || !inputs.ccm) return InvalidArgumentError(kMissing);
  ASSIGN_OR_RETURN(const auto* tuning,
                   GetTuning<RgbYuvConversionTuning>(*inputs.rgb_yuv_conversion, {.wrong_type = kMissing}));
  return &tuning->static_param();
}

Status CheckLists(const StkDynamicParam& dynamic, const RgbYuvConversionStaticParam& conversion) {
  const struct {
    std::string_view name;
    int size;
    int needed;
  } lists[] = {
      {"horizontal_nr_mid_freq", dynamic.horizontal_nr_mid_freq_size(), 4},
      {"horizontal_nr_low_freq", dynamic.horizontal_nr_low_freq_size(), 4},
      {"horizontal_nr_lowest_freq", dynamic.horizontal_nr_lowest_freq_size(), 4},
      {"vertical_nr", dynamic.vertical_nr_size(), 4},
      {"forward_gamma_table", dynamic.forward_gamma_table_size(), kCurvePoints},
      {"inverse_gamma_table", dynamic.inverse_gamma_table_size(), kCurvePoints},
      {"luma_based_nr_control", dynamic.luma_based_nr_control_size(), kCurvePoints},
      {"horizontal_nr_low_freq_coring", dynamic.horizontal_nr_low_freq_coring_size(), 2},
      {"horizontal_nr_lowest_freq_coring", dynamic.horizontal_nr_lowest_freq_coring_size(), 2},
      {"rgb2yuv_coefficients", conversion.rgb2yuv_coefficients_size(), 9},
      {"yuv2rgb_coefficients", conversion.yuv2rgb_coefficients_size(), 9},
  };
  for (const auto& [name, size, needed] : lists) RETURN_IF_ERROR(RequireValues(name, size, needed));
  return OkStatus();
}

Status TranslateInputConfig(const StkFrameInputs& inputs, StkRegisters* out) {
  if (inputs.unit_scale_value == 0) return InvalidArgumentError("TranslateInputConfig: Unit scale value cannot be 0.");
  const auto bin = [&](int64_t scale) {
    return Field(0, 14, std::min<int64_t>(scale * 1024 / inputs.unit_scale_value, kFullScale));
  };
  out->stk_cropx = Field(0, 14, inputs.sensor_crop.x + inputs.bayer_crop.x);
  out->stk_cropy = Field(0, 14, inputs.sensor_crop.y + inputs.bayer_crop.y);
  out->stk_x_image_size = Field(0, 15, inputs.sensor_resolution.width);
  out->stk_y_image_size = Field(0, 15, inputs.sensor_resolution.height);
  out->stk_xbin = bin(inputs.bds_scale_x);
  out->stk_ybin = bin(inputs.bds_scale_y);
  return OkStatus();
}

// What a diagonal element has above 2 goes to the others of its row, so that grey stays grey.
ColorMatrixArray LimitDiagonal(ColorMatrixArray matrix) {
  constexpr float kHighest = 2;
  for (int row = 0; row < 3; ++row) {
    const float excess = matrix[4 * row] - kHighest;
    if (!(excess > 0)) continue;
    for (int column = 0; column < 3; ++column) matrix[3 * row + column] += excess / 2;
    matrix[4 * row] = kHighest;
  }
  return matrix;
}

// The block finds luma and chroma in the colours as they were without the correction. Where that cannot be undone, it
// takes the colours as they come.
void TranslateMatrices(const ColorMatrixArray& ccm, const RgbYuvConversionStaticParam& conversion, StkRegisters* out) {
  ColorMatrixArray correction = LimitDiagonal(ccm);
  std::optional<ColorMatrixArray> inverse = InvertColorMatrix(correction);
  if (!inverse) inverse = correction = kIdentityColorMatrix;
  const auto matrix = [](const Values& values) { return std::span<const float, 9>(values.data(), 9); };
  const auto code = [](float value) { return RoundClamped(value * 256, -1024, 1023); };
  std::ranges::transform(MultiplyColorMatrices(matrix(conversion.rgb2yuv_coefficients()), *inverse),
                         out->stk_ccm_from_rgb.begin(), code);
  std::ranges::transform(MultiplyColorMatrices(correction, matrix(conversion.yuv2rgb_coefficients())),
                         out->stk_ccm_to_rgb.begin(), code);
}

// A floating-point number of the hardware.
struct NormAndShift {
  int32_t norm;
  int32_t shift;
};

// `weakness`, from 0 to 1, lies on a scale on which every `octave` codes double the value. The two lowest octaves share
// the longest shift.
NormAndShift EncodeStrength(float weakness, int32_t octave, int32_t longest_shift) {
  const int32_t codes = octave * (longest_shift + 2);
  const int32_t code =
      std::clamp(SaturatingCast<int32_t>(std::ceil(static_cast<double>(weakness) * codes - 1)), 0, codes - 1);
  const int32_t doublings = std::max(code / octave - 1, 0);
  return {code - octave * doublings, longest_shift - doublings};
}

// The hardware has six strengths for the tuning's four.
void ComputeStkNrNorms(const Values& strengths, Strengths& down, Strengths& up) {
  constexpr int kSources[] = {0, 1, 1, 2, 3, 3};
  constexpr int32_t kLongestShift = 10;
  down = up = {};
  for (int i = 0; i < 6; ++i) {
    const auto [norm, shift] = EncodeStrength((6 - strengths[kSources[i]]) / 6, 32, kLongestShift);
    (i < 3 ? down.norm_0 : down.norm_1) |= Field(i % 3 * 6, 6, norm);
    down.shift |= Field(4 * i, 4, shift);
    up.shift |= Field(4 * i, 4, std::min(shift + 1, kLongestShift));
  }
  up.norm_0 = down.norm_0;
  up.norm_1 = down.norm_1;
}

void TranslateCoring(const Values& coring, uint32_t& first, uint32_t& second) {
  const auto code = [](float value) { return RoundClamped(value * kFullScale / 6.0, 0, kFullScale); };
  first = FieldPair(14, code(coring[0]), code(coring[1]));
  second = Field(0, 14, code(coring[1]));
}

void TranslateFilters(const StkDynamicParam& dynamic, StkRegisters* out) {
  ComputeStkNrNorms(dynamic.horizontal_nr_mid_freq(), out->stk_h_level0_dn, out->stk_h_level0_up);
  ComputeStkNrNorms(dynamic.horizontal_nr_low_freq(), out->stk_h_level1_dn, out->stk_h_level1_up);
  ComputeStkNrNorms(dynamic.horizontal_nr_lowest_freq(), out->stk_h_level2_dn, out->stk_h_level2_up);
  ComputeStkNrNorms(dynamic.vertical_nr(), out->stk_v_dn, out->stk_v_up);
  TranslateCoring(dynamic.horizontal_nr_low_freq_coring(), out->stk_multiscale_hcoring_l1_0,
                  out->stk_multiscale_hcoring_l1_1);
  TranslateCoring(dynamic.horizontal_nr_lowest_freq_coring(), out->stk_multiscale_hcoring_l2_0,
                  out->stk_multiscale_hcoring_l2_1);
  const int32_t length = std::clamp(dynamic.vertical_nr_filter_length(), 0, 15);
  out->stk_vertfilterlength_dn = length;
  out->stk_vertfilterlength_up = std::max(length, 2) - 1;

  auto& weights = out->stk_wluma_y_pnts_tbl;
  for (int i = 0; i < kCurvePoints; ++i)
    weights[i] = RoundClamped(dynamic.luma_based_nr_control(i) * 255.0 / 4, 0, 65535);
  weights[kCurvePoints] = std::abs(weights[kCurvePoints - 1] - weights[kCurvePoints - 2]);
}

// How much detail is added back behind the filters.
void TranslateAddback(const StkDynamicParam& dynamic, StkRegisters* out) {
  out->stk_output_param1 = RoundedField(0, 4, dynamic.y_horizontal_nr_emphasize() * 15.0 / 3);
  out->stk_output_param2 = Field(14, 9, 128);
  out->stk_output_param3 = RoundedField(0, 14, dynamic.y_addback_th() * 16383.0 / 6);
  out->stk_output_param4 = RoundedField(0, 13, dynamic.c_addback_th() * 8191.0 / 3);
  out->stk_output_param5 = Field(0, 14, 16383) | RoundedField(14, 9, dynamic.y_addback_gain() * 256);
  out->stk_output_param6 = Field(0, 13, 8191) | RoundedField(14, 9, dynamic.c_addback_gain() * 256);
  out->stk_add_uvw = RoundedField(0, 4, dynamic.hf_c_addback_weight() * 8);
  out->stk_hf_y_coring_th = Flag(0, true) | RoundedField(16, 14, dynamic.hf_y_addback_coring() * 16383.0 / 6);
}

void SetStkRadialGain(const StkDynamicParam& dynamic, Size sensor, StkRegisters* out) {
  const auto [gain, shift] = EncodeStrength(1 - dynamic.radial_gain(), 64, 5);
  out->stk_radial_gain = gain;
  out->stk_radial_gain_shifter = shift;
  const float half_diagonal = std::hypot(sensor.width, sensor.height) / 2;
  const int32_t radius = RoundClamped(dynamic.flat_ratio_from_center() * half_diagonal, -kFullScale, kFullScale);
  out->stk_center_circle_squared = radius * radius;
}

std::array<uint16_t, 2 * kCurvePoints> GammaTable(const std::array<uint16_t, kCurvePoints>& inputs,
                                                  const Values& outputs) {
  std::array<uint16_t, 2 * kCurvePoints> table;
  for (int i = 0; i < kCurvePoints; ++i) {
    table[i] = inputs[i];
    table[kCurvePoints + i] = RoundClamped(outputs[i], 0, 65535);
  }
  return table;
}

}  // namespace

Status TranslateStkB0(const StkFrameInputs& inputs, const TuningBlock& block, StkRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateStkB0");
  if (!inputs.apply_tuning) {
    *out = {.stk_bypass = 1};
    // A path up shifts one further than its path down.
    out->stk_h_level0_up.shift = out->stk_h_level1_up.shift = out->stk_h_level2_up.shift = out->stk_v_up.shift =
        0x111111;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<StkTuning>(block, kStaticThenDynamic));
  ASSIGN_OR_RETURN(const RgbYuvConversionStaticParam* conversion, GetConversion(inputs));
  const StkDynamicParam& dynamic = tuning->dynamic_param();
  RETURN_IF_ERROR(CheckLists(dynamic, *conversion));
  RETURN_IF_ERROR(TranslateInputConfig(inputs, out));
  TranslateMatrices(*inputs.ccm, *conversion, out);
  out->stk_bypass = !tuning->enable();
  out->stk_prepostgamma = tuning->static_param().enable_prepostgamma();
  TranslateFilters(dynamic, out);
  TranslateAddback(dynamic, out);
  SetStkRadialGain(dynamic, inputs.sensor_resolution, out);
  out->stk_fgammatable = GammaTable(kForwardGammaInputs, dynamic.forward_gamma_table());
  out->stk_igammatable = GammaTable(kInverseGammaInputs, dynamic.inverse_gamma_table());
  return OkStatus();
}

Status GetDefaultStkB0(const StkFrameInputs& inputs, StkRegisters* out, StkConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultStkB0");
  RETURN_IF_ERROR(GetConversion(inputs).status());
  static const auto built_in = MakeTuningBlock(MakeDefaultStkTuning());
  RETURN_IF_ERROR(TranslateStkB0(inputs, *built_in, out));
  *config = kConfigRegisters;
  return OkStatus();
}

}  // namespace rezaz
