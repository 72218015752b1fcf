/*
 * Converts a tuning of 20 colour regions into the codes of the hardware's tables. The work is
 * driven by kLists: each row names a list of the tuning, the function that turns one value into a
 * code, the scale of its channel and the table that receives the codes. TranslatePrc walks the
 * rows, checks the length of each list and converts it. GetDefaultPrc sends the built-in tuning
 * down the same path, so both follow the same rounding and limits.
 */
#include "rezaz_iq/z3_shared/ruz/translators/prc_online_translator.h"

#include <cmath>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/prc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::PrcDynamicParam;
using zeruzeve::brackenfold::PrcTuning;

// A channel's scale: full_scale in the tuning corresponds to highest_bound in codes.
// longest_distance is about half of highest_bound, as hue goes round a circle and no two hues are
// further apart than 180 degrees.
struct Channel {
  float full_scale;  // in the tuning
  int32_t highest_bound;
  int32_t longest_distance;
};

constexpr Channel kHue = {360, 49151, 24575};
constexpr Channel kFraction = {1, 16381, 8191};

// A hue of 90 gives 90 * 49151 / 360 = 12287.75, so 12288. Values outside the channel end at 0 or
// highest_bound.
int32_t LowBound(float value, const Channel& channel) {
  return RoundClamped(value * channel.highest_bound / channel.full_scale, 0, channel.highest_bound);
}

// High bounds lie 2 codes above the low bound of the same value, and so do their limits: a hue of
// 360 gives 49153, and 0 gives 2. A region whose two bounds are equal therefore still spans 2
// codes.
int32_t HighBound(float value, const Channel& channel) {
  constexpr int32_t kAbove = 2;
  return RoundClamped(value * channel.highest_bound / channel.full_scale + kAbove, kAbove,
                      channel.highest_bound + kAbove);
}

// The nearest power of two to the width in codes: 0.25 of a fraction channel is 2047.75 codes,
// whose log2 rounds to 11. Zero and negative widths, which have no usable logarithm, and NaN give
// 0. The limit of 15 is what fits in 4 bits, as eight entries share a register.
int32_t EdgeExponent(float value, const Channel& channel) {
  return value > 0 ? RoundClamped(std::log2(value * channel.longest_distance / channel.full_scale), 0, 15) : 0;
}

// The factor 2 makes half of full_scale reach longest_distance: a hue shift of 180 gives 24575,
// and anything larger stays there.
int32_t Shift(float value, const Channel& channel) {
  return RoundClamped(2 * (value * channel.longest_distance) / channel.full_scale, -channel.longest_distance,
                      channel.longest_distance);
}

// One row of kLists. The two member pointers, one to a getter of the message and one to a table of
// the record, let a single loop serve all the lists.
struct List {
  const google::protobuf::RepeatedField<float>& (PrcDynamicParam::*values)() const;
  int32_t (*to_code)(float, const Channel&);
  Channel channel;
  PrcRegisters::Table PrcRegisters::* table;
};

// In the order of the message's fields.
constexpr List kLists[] = {
    {&PrcDynamicParam::outer_hue_low, LowBound, kHue, &PrcRegisters::prc_ch1_low},
    {&PrcDynamicParam::outer_hue_high, HighBound, kHue, &PrcRegisters::prc_ch1_high},
    {&PrcDynamicParam::outer_sat_low, LowBound, kFraction, &PrcRegisters::prc_ch2_low},
    {&PrcDynamicParam::outer_sat_high, HighBound, kFraction, &PrcRegisters::prc_ch2_high},
    {&PrcDynamicParam::outer_val_low, LowBound, kFraction, &PrcRegisters::prc_ch3_low},
    {&PrcDynamicParam::outer_val_high, HighBound, kFraction, &PrcRegisters::prc_ch3_high},
    {&PrcDynamicParam::inner_distance_hue_low, EdgeExponent, kHue, &PrcRegisters::prc_b_ch1_low},
    {&PrcDynamicParam::inner_distance_hue_high, EdgeExponent, kHue, &PrcRegisters::prc_b_ch1_high},
    {&PrcDynamicParam::inner_distance_sat_low, EdgeExponent, kFraction, &PrcRegisters::prc_b_ch2_low},
    {&PrcDynamicParam::inner_distance_sat_high, EdgeExponent, kFraction, &PrcRegisters::prc_b_ch2_high},
    {&PrcDynamicParam::inner_distance_val_low, EdgeExponent, kFraction, &PrcRegisters::prc_b_ch3_low},
    {&PrcDynamicParam::inner_distance_val_high, EdgeExponent, kFraction, &PrcRegisters::prc_b_ch3_high},
    {&PrcDynamicParam::shift_vector_hue, Shift, kHue, &PrcRegisters::prc_d_ch1},
    {&PrcDynamicParam::shift_vector_sat, Shift, kFraction, &PrcRegisters::prc_d_ch2},
    {&PrcDynamicParam::shift_vector_val, Shift, kFraction, &PrcRegisters::prc_d_ch3},
};

}  // namespace

// Without apply_tuning the block is not read and only the bypass is written; the tables keep what
// they held.
Status TranslatePrc(const TuningBlock& block, PrcRegisters* out, bool apply_tuning) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslatePrc");
  if (!apply_tuning) {
    out->prc_bypass = 1;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<PrcTuning>(block, kRegionThenStatic));
  // A tuning that is not enabled still has its lists converted below, so their lengths must be
  // right even then.
  out->prc_bypass = !tuning->enable();
  for (int index = 0; const List& list : kLists) {
    const auto& values = (tuning->dynamic_param().*list.values)();
    // The check comes before the values are indexed. The index serves only to name the field in
    // the error, so a row out of order would blame the wrong list but still convert the right one.
    RETURN_IF_ERROR(RequireValues(PrcDynamicParam::descriptor()->field(index++)->name(), values.size(), kPrcRegions));
    // The tables are unsigned, so a negative shift wraps to two's complement: a fraction of -0.1
    // gives -1638, stored as 63898.
    for (int i = 0; i < kPrcRegions; ++i) (out->*list.table)[i] = list.to_code(values[i], list.channel);
  }
  return OkStatus();
}

Status GetDefaultPrc(PrcRegisters* out, PrcConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultPrc");
  // Checked first, so that a refused call leaves out untouched.
  if (config == nullptr) return InvalidArgumentError(kOutputIsNull);
  *out = TranslatedOnce<PrcRegisters>([](PrcRegisters* record) {
    // The temporary block lives until the end of the full expression, so the reference passed to
    // TranslatePrc stays valid for the whole call.
    return TranslatePrc(*MakeTuningBlock(MakeDefaultPrcTuning()), record, /*apply_tuning=*/true);
  });
  *config = {};
  return OkStatus();
}

}  // namespace rezaz
