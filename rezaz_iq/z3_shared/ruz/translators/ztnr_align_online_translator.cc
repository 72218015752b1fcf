/*
 * Turns a ZtnrTuning block and a frame's sizes into the values for aligning frames: register words
 * for the multi-scale search, settings for the motion vector filter and for ILK, and the facts
 * needed for allocation. Every translation checks the block through GetTuning first and writes its
 * output after the last check, so a failed call leaves the output as it was. Pyramid depth and
 * pre-scaler halvings come from the geometry helpers, and the halvings shift both the search's
 * last level and the noise map's level. Real numbers that become register codes are rounded and
 * clamped, so a tuning value out of range saturates instead of spilling into a neighbouring field.
 * No state is kept between calls.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"

#include <algorithm>
#include <array>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_geometry.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::ZtnrDynamicParam;
using zeruzeve::brackenfold::ZtnrTuning;

// Counted for an image without halvings. TranslateZtnrB0 adds the halvings, because level 3 of an
// image twice as large has the size of level 2 here.
constexpr int32_t kLastProcessLevel = 2;

// With dynamic_first, a tuning that lacks both parts is reported as lacking the dynamic one.
constexpr TuningChecks kAlignerChecks = {
    .wrong_type = "Tuning block passed to TranslateZtnr is does not contain ZTNR data!",
    .no_static_param = "ZTNR tuning data doesn't have static info.",
    .no_dynamic_param = "ZTNR tuning data doesn't have dynamic info.",
    .dynamic_first = true,
};

// When the brightness begins to change, matches are rejected soonest; then the values return to the tuning's.
void TranslateMotionRejection(const ZtnrDynamicParam& dynamic, std::optional<int32_t> converging_frames, Size image,
                              ZtnrMsaRegisters* out) {
  // Falls from 1 at a count of 0 to 0 at kZtnrBrightnessConvergingFrames. Without a count it is 0,
  // which gives the plain tuning. The blend stays between its two ends only for counts in that
  // range.
  const float change = converging_frames ? 1 - *converging_frames / kZtnrBrightnessConvergingFrames : 0;
  const auto adapted = [change](float at_change, float tuned) { return change * at_change + (1 - change) * tuned; };
  // At a full change the value 1 exceeds both this field and the next: 1 * 16 is clamped to 15,
  // and 1 * 256 to 255.
  out->msa_motion_sigmoid_slope_denom = QuantizeFixed(adapted(1, dynamic.motion_sigmoid_slope_denominator()), 4, 4);
  out->msa_motion_penalty_strength = QuantizeFixed(adapted(1, dynamic.motion_penalty_strength()), 8, 8);

  // The threshold is tuned for 1920 x 1080.
  const int32_t theta = QuantizeFixed(adapted(0.039f, dynamic.motion_sigmoid_theta()), 8, 8);
  // The smaller ratio decides when the shape is not 16:9. At a full change 0.039 becomes code 10,
  // and a 4032 x 3024 image scales it by min(2.1, 2.8) to 21. The second clamp is needed because
  // large images can push the code past 8 bits.
  out->msa_motion_sigmoid_theta = RoundClamped(std::min(image.width / 1920.0f, image.height / 1080.0f) * theta, 0, 255);
}

// Assigns whole structs, so registers not named here, such as the bypasses and the sigmoid's
// theta, return to 0. The codes use the scales of TranslateZtnrB0: 64 in the zero motion check is
// 1.0 with 6 fraction bits.
void GetDefaultZtnrAlign(int32_t max_motion_radius, ZtnrMsaRegisters* out, ZtnrMsaFixedRegisters* fixed) {
  *out = {
      .msa_image_size = FieldPair(13, 4032, 3024),
      .msa_first_process_level = kMaxZtnrPyramidLevels,
      .msa_last_process_level = kLastProcessLevel,
      .msa_valid_gradient_intensity = 8,
      .msa_zero_motion_vector_check = Flag(0, true) | Field(1, 8, 64),
      .msa_matching_error_weighting = 24619,
      .msa_motion_sigmoid_slope_denom = 2,
      .msa_motion_penalty_strength = 255,
      .msa_inpainting_boundary_margin = 16,
  };
  // Four bytes, one for each level, fill exactly one 32-bit word, hence the [0].
  const auto by_level = [](const std::array<uint8_t, 4>& values) { return PackWords<4>(values)[0]; };
  *fixed = {
      .msa_tile_stride_level = by_level({16, 16, 12, 12}),
      .msa_use_single_trans_align = Field(1, 3, 1),
      .msa_max_iter_number_level = by_level({3, 4, 4, 4}),
      .msa_search_radius_level = by_level({6, 6, 6, 3}),
      .msa_valid_gradient_ratio = 29491,
      .msa_max_motion_radius = FieldPair(8, max_motion_radius, max_motion_radius),
      .msa_motion_sigmoid_slope_sign = 1,
      .msa_motion_sigmoid_slope_numer = 1,
  };
}

}  // namespace

// Does not touch ZtnrMsaFixedRegisters, which come from one of the GetDefault functions below.
Status TranslateZtnrB0(const TuningBlock& block, const ZtnrAlignFrameInputs& inputs, ZtnrMsaRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnrB0");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kDynamicThenStatic));
  // An image too small for two levels is logged but not refused here, unlike in the ILK overload
  // of TranslateZtnr.
  const int32_t levels = ComputeZtnrPyramidLevels(inputs.gp_input_resolution, kMaxZtnrPyramidLevels);
  ASSIGN_OR_RETURN(const ItscDownscaling scaling,
                   ComputeItscDownscaling(inputs.pre_scaler_crop, inputs.pre_scaler_output_size, levels));
  // The search works on the image before the halvings. A crop of 4032 x 3024 scaled to 1344 x 1008
  // has ratio 3, so one halving, and the image is 2688 x 2016.
  const int32_t halvings = scaling.downscaling_comp_factor;
  const Size image = {inputs.pre_scaler_output_size.width << halvings,
                      inputs.pre_scaler_output_size.height << halvings};

  const auto& statics = tuning->static_param();
  const ZtnrDynamicParam& dynamic = tuning->dynamic_param();
  out->msa_alignment_bypass = !tuning->enable();
  out->msa_image_size = FieldPair(13, image.width, image.height);
  out->msa_first_process_level = levels;
  out->msa_last_process_level = kLastProcessLevel + halvings;
  out->msa_valid_gradient_intensity = QuantizeFixed(dynamic.valid_gradient_intensity(), 8, 8);
  out->msa_zero_motion_vector_check = Flag(0, statics.enable_zero_motion_vector_check()) |
                                      Field(1, 8, QuantizeFixed(dynamic.zero_motion_vector_sensitivity(), 8, 6));
  out->msa_inpainting_bypass = !statics.enable_inpainting();
  out->msa_matching_error_weighting = QuantizeFixed(dynamic.matching_error_weighting(), 16, 16);
  // Doubles with each level: 16 for five levels.
  out->msa_inpainting_boundary_margin = 1 << (levels - 1);
  TranslateMotionRejection(dynamic, inputs.brightness_converging_frame_count, image, out);
  return OkStatus();
}

Status GetDefaultZtnrB0(ZtnrMsaRegisters* out, ZtnrMsaFixedRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultZtnrB0");
  GetDefaultZtnrAlign(/*max_motion_radius=*/0, out, fixed);
  return OkStatus();
}

Status GetDefaultZtnrPro(ZtnrMsaRegisters* out, ZtnrMsaFixedRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultZtnrPro");
  GetDefaultZtnrAlign(/*max_motion_radius=*/255, out, fixed);
  return OkStatus();
}

Status TranslateZtnr(const TuningBlock& block, ZtnrMvlpfValues* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnr");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kAlignerChecks));
  const bool enable = tuning->static_param().enable_mvlpf();
  const auto& thresholds = tuning->dynamic_param().mvlpf_diff_thresholds();
  // Must come before the writes below, since the loop indexes a fixed array by the tuning's count.
  // A filter that is off may have any number of thresholds.
  if (enable && thresholds.size() != out->mvlpf_diff_thresholds.size()) {
    return InvalidArgumentErrorBuilder() << "ZTNR tuning parameter 'mvlpf_diff_thresholds' has wrong size value: "
                                         << thresholds.size();
  }
  out->enable_mvlpf = enable;
  out->mvlpf_larger_filter_size = tuning->static_param().mvlpf_larger_filter_size();
  if (!enable) return OkStatus();
  out->mvlpf_strength = Quantize(tuning->dynamic_param().mvlpf_strength(), 16);
  for (int i = 0; i < thresholds.size(); ++i) out->mvlpf_diff_thresholds[i] = RoundClamped(thresholds[i], 0, 63);
  return OkStatus();
}

Status TranslateZtnr(const TuningBlock& block, const ZtnrIlkFrameInputs& inputs, ZtnrIlkValues* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnr");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kAlignerChecks));
  const auto& statics = tuning->static_param();
  ASSIGN_OR_RETURN(const int32_t levels,
                   RequireZtnrPyramidLevels(inputs.gp_input_resolution, statics.num_pyramid_levels()));
  // With 4 levels, a merge height of 1080 and small tiles, the threshold below is 8 + 1080 - 32 =
  // 1056.
  const int32_t small_tile_margin = statics.enable_large_tile_height() ? 0 : 32;
  *out = {
      .enable_ilk60_align = statics.enable_ilk60_align(),
      .zero_motion_sensitivity = tuning->dynamic_param().ilk60_zero_motion_vector_sensitivity(),
      .global_regularization_strength = tuning->dynamic_param().ilk60_global_regularization_strength(),
      .ztnr_reference_location_y_max_threshold =
          (1 << (levels - 1)) + inputs.tnr_merge_input_resolution.height - small_tile_margin,
  };
  return OkStatus();
}

StatusOr<ZtnrAllocationConfig> GetZtnrAllocationConfig(const TuningBlock& block, const Size& output_size,
                                                       const Rect& crop) {
  constexpr TuningChecks kChecks = {.wrong_type = "Invalid tuning block.", .no_static_param = kNoStaticInfo};
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kChecks));
  ItscDownscaling scaling;
  // ComputeItscDownscaling refuses an output without width or height, so sizes that are not yet
  // known must skip it.
  if (output_size != Size{} && crop != Rect()) {
    ASSIGN_OR_RETURN(scaling, ComputeItscDownscaling(crop, output_size, tuning->static_param().num_pyramid_levels()));
  }
  return ZtnrAllocationConfig{
      .align_bypass = !tuning->enable(),
      .noise_map_bypass = !tuning->enable(),
      .noise_map_target_level = kZtnrNoiseMapLevel + scaling.downscaling_comp_factor,
  };
}

}  // namespace rezaz
