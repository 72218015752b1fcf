/*
 * Turns the tuning and a frame's bit depths, resolution and motion state into the registers that
 * steer the merge. TranslateZtnrB0 does its checks first and then replaces the whole record in one
 * assignment, which is what keeps the record intact on an error. The helpers that read repeated
 * tuning fields rely on those checks for their indices. GetDefaultZtnrMerge needs no tuning and
 * also fills the filter record, whose kernel is the one the pyramid is built with.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_merge_online_translator.h"

#include <algorithm>
#include <array>
#include <string_view>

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

// A factor of 1 with seven fraction bits, and the ceiling for the ramp in CoarsestNoiseFactor.
constexpr int32_t kUnitNoiseFactor = 128;
constexpr int32_t kWienerScale = 1024;

// Ten fraction bits: 0.4 becomes 410 and 0.8 becomes 819.
int32_t Weight(float value) { return QuantizeFixed(value, 10, 10); }
int32_t NoiseFactor(float value) { return QuantizeFixed(value, 8, 7); }
// Entries left out of the braces are zero, so two values make a full word. The 64-bit elements
// take both signed codes and unsigned kernel values without a narrowing error.
uint32_t FourBytes(const std::array<int64_t, 4>& values) { return PackWords<4>(values)[0]; }

// True for 10 and false for 8. The depth is appended straight to `what`, so that text has to end
// in a space.
StatusOr<bool> IsTenBits(std::string_view what, int32_t depth) {
  if (depth == 8 || depth == 10) return depth == 10;
  return InvalidArgumentErrorBuilder() << what << depth << ", but it should be either 8 or 10.";
}

// The levels that the pyramid lacks are bypassed.
uint32_t BypassWord(const ZtnrTuning& tuning, int32_t levels) {
  // The spacing of four would put the last level at bit 32, outside the word, so it sits at 31.
  constexpr int kLevelBits[kMaxZtnrPyramidLevels] = {16, 20, 24, 28, 31};
  uint32_t word = tuning.enable() ? 0 : Flag(0, true) | Flag(4, true) | Flag(8, true);
  for (int level = 0; level < kMaxZtnrPyramidLevels; ++level) {
    // The test against `levels` comes first because the tuning may list no switch for the lacking
    // levels. With four levels, all enabled, just bit 31 is set.
    word |= Flag(kLevelBits[level], level >= levels || !tuning.static_param().enable_luma_levels(level));
  }
  return word;
}

// When the brightness begins to change, the coarsest level stops merging and then returns to the tuning. Not while the
// camera is known to stand still, nor with the aligner ILK.
int32_t CoarsestNoiseFactor(const ZtnrTuning& tuning, const ZtnrMergeFrameInputs& inputs) {
  const int32_t tuned = NoiseFactor(tuning.dynamic_param().noise_factors(kMaxZtnrPyramidLevels - 1));
  const std::optional<int32_t> frames = inputs.brightness_converging_frame_count;
  // An unknown motion vector is not equal to Point{}, so it does not count as standing still.
  if (!frames || tuning.static_param().enable_ilk60_align() || inputs.global_motion_vector == Point{}) return tuned;
  // A tuned factor of 32 gives 0 at frame 0, 13 at frame 2 (32 * 0.4 = 12.8) and 32 at frame 5.
  // The ceiling is 128 and not the tuned factor, so the ramp ends properly because the count is
  // empty once the brightness has settled.
  return RoundClamped(tuned * (*frames / kZtnrBrightnessConvergingFrames), 0, kUnitNoiseFactor);
}

}  // namespace

// Fields that the assignment does not name, such as ztnr_merge_wiener_0, return to zero. Bit 8 of
// the data word needs both a ten-bit output and low power switched off. The alignment shift runs
// backwards: tuning values of 0, 0.5 and 1 give 6, 4 and 2, and values beyond them are clamped.
Status TranslateZtnrB0(const TuningBlock& block, const ZtnrMergeFrameInputs& inputs, ZtnrMergeRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateZtnrB0");
  ASSIGN_OR_RETURN(const bool deep_input, IsTenBits("Ztnr itp out bit depth is ", inputs.itp_out_bit_depth));
  ASSIGN_OR_RETURN(const bool deep_output, IsTenBits("Ztnr merge out bit depth is ", inputs.ztnr_merge_out_bit_depth));
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<ZtnrTuning>(block, kDynamicThenStatic));
  const auto& statics = tuning->static_param();
  const ZtnrDynamicParam& dynamic = tuning->dynamic_param();
  const auto& weights = dynamic.min_curr_weights();
  const auto& factors = dynamic.noise_factors();
  // At least two levels are needed because the padding field holds levels - 2 in two bits: 0 for
  // two levels, 3 for five.
  ASSIGN_OR_RETURN(const int32_t levels,
                   RequireZtnrPyramidLevels(inputs.gp_input_resolution, statics.num_pyramid_levels()));
  // Capped at five because BypassWord looks at no more levels than that, even if the tuning asks
  // for more.
  RETURN_IF_ERROR(
      RequireValues("enable_luma_levels", statics.enable_luma_levels_size(), std::min(levels, kMaxZtnrPyramidLevels)));
  // All five weights and factors are read below, however few levels the frame has.
  RETURN_IF_ERROR(RequireValues("min_curr_weights", weights.size(), kMaxZtnrPyramidLevels));
  RETURN_IF_ERROR(RequireValues("noise_factors", factors.size(), kMaxZtnrPyramidLevels));
  *out = {
      .ztnr_merge_bypass = BypassWord(*tuning, levels),
      .ztnr_merge_data_bit =
          Flag(0, deep_input) | Flag(4, deep_output) | Flag(8, deep_output && !statics.enable_low_power()),
      .ztnr_merge_pyramid_level = Field(0, 4, levels),
      .ztnr_merge_min_curr_wt_0 = FieldPair(10, Weight(weights[0]), Weight(weights[1])),
      .ztnr_merge_min_curr_wt_1 = FieldPair(10, Weight(weights[2]), Weight(weights[3])),
      .ztnr_merge_min_curr_wt_2 = FieldPair(10, Weight(weights[4]), Weight(dynamic.chroma_min_curr_weight())),
      .ztnr_merge_noise_factor_0 = FourBytes(
          {NoiseFactor(factors[0]), NoiseFactor(factors[1]), NoiseFactor(factors[2]), NoiseFactor(factors[3])}),
      .ztnr_merge_noise_factor_1 =
          FourBytes({CoarsestNoiseFactor(*tuning, inputs), NoiseFactor(dynamic.chroma_noise_factor())}),
      .ztnr_merge_wiener_1 = FieldPair(16, kWienerScale, QuantizeFixed(dynamic.c_middle(), 8, 2)),
      .ztnr_merge_align_error = FieldPair(10, RoundClamped(6 - 4.0 * dynamic.alignment_error_shift(), 2, 6),
                                          Weight(dynamic.alignment_error_multiplier())),
      .ztnr_merge_padding = Field(0, 2, levels - 2),
      .ztnr_merge_tile_height =
          Flag(0, statics.enable_large_tile_height()) | Flag(4, statics.enable_large_tile_height()),
  };
  return OkStatus();
}

// Nothing is bypassed, and input and output have ten bits. In the scales above, the luma noise
// factors are 1, 0.5, 0.5, 0.25 and 0.25, and the alignment values stand for a shift of 0 and a
// multiplier of 0.8.
Status GetDefaultZtnrMerge(ZtnrMergeRegisters* out, ZtnrMergeFilterRegisters* filter) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultZtnrMerge");
  *out = {
      .ztnr_merge_data_bit = Flag(0, true) | Flag(4, true) | Flag(8, true),
      .ztnr_merge_pyramid_level = kMaxZtnrPyramidLevels,
      .ztnr_merge_min_curr_wt_0 = FieldPair(10, 410, 410),
      .ztnr_merge_min_curr_wt_1 = FieldPair(10, 512, 512),
      .ztnr_merge_min_curr_wt_2 = FieldPair(10, 512, 512),
      .ztnr_merge_noise_factor_0 = FourBytes({128, 64, 64, 32}),
      .ztnr_merge_noise_factor_1 = FourBytes({32, 32}),
      .ztnr_merge_wiener_1 = FieldPair(16, kWienerScale, 64),
      .ztnr_merge_align_error = FieldPair(10, 6, 819),
      .ztnr_merge_padding = kMaxZtnrPyramidLevels - 2,
  };
  // The names bind by position, so they must follow the field order of ZtnrPyramidFilter.
  const auto [corner, edge, center, shift] = kZtnrPyramidFilter;
  *filter = {
      .ztnr_merge_pyramid_param = FourBytes({corner, edge, center, shift}),
      .ztnr_merge_contr_boost_0 = FourBytes({128, 128, 128, 128}),
      .ztnr_merge_contr_boost_inv_0 = FourBytes({128, 128, 128, 128}),
  };
  return OkStatus();
}

}  // namespace rezaz
