/*
 * Checks the sharpener's tuning and packs it into register words, and holds a set of built-in
 * defaults. Translation runs from the tuning lists through `ReadCurves` and `ReadLevels`, which
 * refuse a wrong length and yield integer codes, to `Pack` and `PackWords`, which join three codes
 * per word. The noise model alone takes a detour through `AdaptNoiseModelToGtm`, because its
 * values depend on the frame's tone mapping. All checks come before the first write to the output.
 * No state is kept between calls.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_sharpener_online_translator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <string_view>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_sharpener_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::ZtnrSharpenerDynamicParam;
using zeruzeve::brackenfold::ZtnrSharpenerTuning;
using Values = google::protobuf::RepeatedField<float>;

constexpr int kLevels = 3;
constexpr int kCurvePoints = 5;
constexpr int kLutPoints = 9;
constexpr int32_t kHighestCode = 1023;

using Points = std::array<int32_t, kLutPoints>;
using LevelPoints = std::array<Points, kLevels>;

// Three points of ten bits share a word, the first in the lowest bits. Three times 256 gives 256 |
// 256 << 10 | 256 << 20 = 0x10040100.
constexpr ZsharpTuningParams::Lut Pack(const Points& points) { return PackWords<3>(points); }

constexpr ZsharpTuningParams::Lut kUnitGains = Pack({256, 256, 256, 256, 256, 256, 256, 256, 256});

// The center starts at bit 11, above the flag and a ten-bit field: 1800 gives 1 | 256 << 1 | 1800
// << 11 = 0x384201.
constexpr uint32_t ThetaConfig(int32_t center) { return Flag(0, true) | Field(1, 10, 256) | Field(11, 12, center); }
constexpr uint32_t Theta(int32_t width) { return Field(0, 12, width) | Field(13, 12, 512); }
constexpr uint32_t Radius(int32_t width) { return Field(0, 10, 300) | Field(10, 10, width) | Field(20, 12, 512); }

constexpr ZsharpFixedTuningParams kFixedParams = {
    .eval_curve = 256,
    .color_boost_conf = Flag(0, true) | Field(1, 10, 128),
    .color_boost_gain = 16,
    .color_adaptive_enable = 1,
    .color_adaptive_1_conf_theta = ThetaConfig(1800),
    .color_adaptive_1_theta = Theta(300),
    .color_adaptive_1_radius = Radius(200),
    .color_adaptive_2_conf_theta = ThetaConfig(1080),
    .color_adaptive_2_theta = Theta(200),
    .color_adaptive_2_radius = Radius(100),
    .color_adaptive_3_conf_theta = ThetaConfig(2520),
    .color_adaptive_3_theta = Theta(200),
    .color_adaptive_3_radius = Radius(100),
    .luma_gain_lut = kUnitGains,
};

// Both strength fields saturate at 16, and the one scaled by 12 gets there first, at a strength of
// 1/12. A strength of 0.0625 gives 6 and 12; 0.1 gives 9.6, rounded to 10, and 19.2, held at 16.
uint32_t SoftClipWord(bool enable, float strength) {
  return Flag(0, enable) | Field(1, 5, Quantize(strength * 6, 16)) | Field(6, 5, Quantize(strength * 12, 16)) |
         Field(11, 10, 16) | Field(21, 10, 16);
}

// The first word of level 1 must be written after `Pack`, whose layout it replaces: its points
// start at bits 0, 11 and 21, so bit 10 stays 0.
void SetNoiseModel(const LevelPoints& model, ZsharpTuningParams* out) {
  out->noise_model_lut_lv1y = Pack(model[0]);
  out->noise_model_lut_lv2y = Pack(model[1]);
  out->noise_model_lut_lv3y = Pack(model[2]);
  // This one register has a gap.
  out->noise_model_lut_lv1y[0] = Field(0, 10, model[0][0]) | Field(11, 10, model[0][1]) | Field(21, 10, model[0][2]);
}

// The fifteen points form one run, so the words packed from it cross curve borders: the second
// word holds the last two points of the first curve and the first point of the second. The points
// are already in register units, while `ReadLevels` scales fractions.
StatusOr<std::array<int32_t, kLevels * kCurvePoints>> ReadCurves(const ZtnrSharpenerDynamicParam& dynamic) {
  std::array<int32_t, kLevels * kCurvePoints> codes;
  auto code = codes.begin();
  for (const Values* curve :
       {&dynamic.curve_lut_spec_l1(), &dynamic.curve_lut_spec_l2(), &dynamic.curve_lut_spec_l3()}) {
    // The exact length also ensures that the three curves fill the array, which starts
    // uninitialized, and do not run past its end.
    if (curve->size() != kCurvePoints) return InvalidArgumentError("Curve lut spec lengths are wrong.");
    for (const float point : *curve) *code++ = RoundClamped(point, 0, kHighestCode);
  }
  return codes;
}

StatusOr<LevelPoints> ReadLevels(std::string_view error, const Values& first, const Values& second,
                                 const Values& third) {
  if (first.size() != kLutPoints || second.size() != kLutPoints || third.size() != kLutPoints) {
    return InvalidArgumentErrorBuilder() << error << first.size() << " " << second.size() << " " << third.size();
  }
  const auto codes = [](const Values& values) { return QuantizeList<kLutPoints>(values, kHighestCode); };
  return LevelPoints{codes(first), codes(second), codes(third)};
}

// The lowest inputs that the tone mapping takes to these outputs, which rise.
std::array<float, kLutPoints> InvertToneMap(std::span<const float> gains,
                                            const std::array<float, kLutPoints>& outputs) {
  constexpr float kStep = 1.0f / (kZtnrSharpenerGtmGainCount - 1);
  std::array<float, kLutPoints> inputs;
  // The search resumes where the previous output stopped, so one pass over the gains serves all
  // nine outputs; this works only because they rise. Index 0 is skipped, since input 0 maps to 0
  // whatever its gain.
  int i = 1;
  float mapped = 0;
  float previous = 0;
  for (size_t k = 0; k < outputs.size(); ++k) {
    for (; i < kZtnrSharpenerGtmGainCount; ++i) {
      mapped = i * kStep * std::clamp(gains[i], 0.0f, 65535.0f);
      if (mapped > outputs[k]) break;
      previous = mapped;
    }
    // The break leaves `mapped` above the output and `previous` at or below it, so the divisor is
    // positive. With all gains 2, the output 1 stops at i = 129, where `mapped` is 1.0078 and
    // `previous` is 1, which gives the input 128 / 256 = 0.5.
    inputs[k] = i < kZtnrSharpenerGtmGainCount ? (i - 1) * kStep + kStep * (outputs[k] - previous) / (mapped - previous)
                                               : previous;
  }
  return inputs;
}

// The model is tuned without tone mapping. With it, a pixel has the noise of its input, times its gain.
LevelPoints AdaptNoiseModelToGtm(const LevelPoints& tuned, std::span<const float> gains) {
  constexpr int kLast = kLutPoints - 1;
  std::array<float, kLutPoints> grid;
  // The points lie closer together in the dark: point 4 is at 0.218 and point 5 at 0.356, not at
  // 0.5 and 0.625.
  for (int k = 0; k <= kLast; ++k) grid[k] = std::pow(static_cast<float>(k) / kLast, 2.2f);

  const std::array<float, kLutPoints> inputs = InvertToneMap(gains, grid);
  // Point 0 keeps its tuned value: `grid[0]` is 0, so the quotient below would be 0 and wipe out
  // its noise.
  LevelPoints adapted = tuned;
  for (int k = 1; k <= kLast; ++k) {
    const float input = inputs[k];
    const float gain = grid[k] / (input + 1e-8f);
    // Finds the interval of the tuned grid that holds the input. An input at or above the last
    // point ends with t = 1 and takes the last value. With all gains 2, point 5 has the input
    // 0.178, which lies between points 3 and 4.
    int upper = 1;
    while (upper < kLast && !(input < grid[upper])) ++upper;
    const float t = input < grid[kLast] ? (input - grid[upper - 1]) / (grid[upper] - grid[upper - 1]) : 1;
    for (int level = 0; level < kLevels; ++level) {
      const Points& model = tuned[level];
      // The noise is truncated before the gain is applied, so the loss grows with the gain. A
      // noise of 512 at gain 2 gives 1024, which is held at 1023.
      const float noise = std::trunc(model[upper - 1] + t * (model[upper] - model[upper - 1]));
      adapted[level][k] = std::min(SaturatingCast<int32_t>(gain * noise), kHighestCode);
    }
  }
  return adapted;
}

}  // namespace

Status TranslateZtnrSharpener(const TuningBlock& block, std::span<const float> gtm_gain_lut, ZsharpTuningParams* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnrSharpener");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrSharpenerTuning>(block, kRegionThenStatic));
  if (gtm_gain_lut.empty()) return InvalidArgumentError("Input GTM gain LUT is null.");
  const ZtnrSharpenerDynamicParam& dynamic = tuning->dynamic_param();
  ASSIGN_OR_RETURN(const auto curves, ReadCurves(dynamic));
  ASSIGN_OR_RETURN(const LevelPoints noise_model,
                   ReadLevels("Noise model size is wrong: ", dynamic.noise_model_lut_level_1_y(),
                              dynamic.noise_model_lut_level_2_y(), dynamic.noise_model_lut_level_3_y()));
  const Values& strengths = dynamic.noise_model_luma_strengths();
  if (strengths.size() != kLevels)
    return InvalidArgumentErrorBuilder() << "Noise model strength control number is wrong: " << strengths.size();
  ASSIGN_OR_RETURN(
      const LevelPoints noise_gains,
      ReadLevels("Noise model radial gain size is wrong: ", dynamic.noise_model_radial_gain_lut_level_1(),
                 dynamic.noise_model_radial_gain_lut_level_2(), dynamic.noise_model_radial_gain_lut_level_3()));
  ASSIGN_OR_RETURN(
      const LevelPoints sharpening_gains,
      ReadLevels("Radial control LUT size is wrong: ", dynamic.radial_sharpening_gain_lut_level_1(),
                 dynamic.radial_sharpening_gain_lut_level_2(), dynamic.radial_sharpening_gain_lut_level_3()));
  // `InvertToneMap` reads the gains up to index 256 without a check of its own.
  if (gtm_gain_lut.size() != kZtnrSharpenerGtmGainCount)
    return InvalidArgumentError("Input GTM gain LUT size is wrong.");

  // The soft clip is decided on the full value, but the record keeps only the low eight bits:
  // 0x123 is stored as 0x23 and turns the clip off.
  const int32_t ink_mode = tuning->static_param().select_ink_mode_disable_soft_clip();
  *out = {
      .bypass = !tuning->enable(),
      .low_power = tuning->static_param().enable_low_power(),
      .ink_mode = static_cast<uint8_t>(ink_mode),
      .soft_clip_conf = SoftClipWord(ink_mode == 0, dynamic.soft_clip_strength()),
      .eval_curve_lut_spec = PackWords<3>(curves),
      .noise_model_luma_strength = PackWords<3>(QuantizeList<kLevels>(strengths, kHighestCode))[0],
      .radial_gain_lut_lv1 = Pack(sharpening_gains[0]),
      .radial_gain_lut_lv2 = Pack(sharpening_gains[1]),
      .radial_gain_lut_lv3 = Pack(sharpening_gains[2]),
      .noise_model_radial_gain_lut_lv1 = Pack(noise_gains[0]),
      .noise_model_radial_gain_lut_lv2 = Pack(noise_gains[1]),
      .noise_model_radial_gain_lut_lv3 = Pack(noise_gains[2]),
  };
  // The assignment above leaves the three noise model tables at 0, so this call must follow it.
  SetNoiseModel(AdaptNoiseModelToGtm(noise_model, gtm_gain_lut), out);
  return OkStatus();
}

Status GetDefaultZtnrSharpener(ZsharpTuningParams* out, ZsharpFixedTuningParams* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultZtnrSharpener");
  *out = {
      .soft_clip_conf = SoftClipWord(true, 0.0625f),
      .eval_curve_lut_spec = PackWords<3>(std::array{8, 31, 64, 128, 62, 6, 41, 64, 128, 61, 6, 41, 64, 128, 62}),
      .noise_model_luma_strength = PackWords<3>(std::array{64, 64, 64})[0],
      .radial_gain_lut_lv1 = kUnitGains,
      .radial_gain_lut_lv2 = kUnitGains,
      .radial_gain_lut_lv3 = kUnitGains,
      .noise_model_radial_gain_lut_lv1 = Pack({256, 273, 288, 302, 316, 316, 316, 316, 316}),
      .noise_model_radial_gain_lut_lv2 = Pack({256, 275, 285, 295, 304, 304, 304, 304, 304}),
      .noise_model_radial_gain_lut_lv3 = Pack({256, 266, 277, 282, 287, 287, 287, 287, 287}),
  };
  // These values are written as they stand, since there is no tone mapping to adapt them to.
  constexpr LevelPoints kNoiseModel = {{
      {136, 199, 234, 252, 256, 249, 237, 200, 133},
      {88, 170, 225, 251, 256, 240, 203, 172, 88},
      {91, 168, 224, 251, 256, 239, 195, 132, 91},
  }};
  SetNoiseModel(kNoiseModel, out);
  *fixed = kFixedParams;
  return OkStatus();
}

}  // namespace rezaz
