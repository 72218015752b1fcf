// What the translators share: the checks that open a translation, and the way from real numbers to register codes.
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"

namespace rezaz {

inline constexpr int kTranslatorTraceLevel = 5;

inline constexpr std::string_view kOutputIsNull = "Output is null pointer!";

// The errors of a tuning that a translator cannot read. A part without a text may be absent.
struct TuningChecks {
  std::string_view wrong_type = "Invalid TuningBlock!";
  std::string_view no_static_param;
  std::string_view no_dynamic_param;
  bool dynamic_first = false;
};

inline constexpr std::string_view kNoStaticInfo = "Tuning data doesn't have static info.";
inline constexpr std::string_view kNoDynamicInfo = "Tuning data doesn't have dynamic info.";
inline constexpr std::string_view kNoRegionInfo = "Tuning data doesn't have region info.";

inline constexpr TuningChecks kTypeOnly = {};
inline constexpr TuningChecks kStaticOnly = {.no_static_param = kNoStaticInfo};
inline constexpr TuningChecks kStaticThenDynamic = {.no_static_param = kNoStaticInfo,
                                                    .no_dynamic_param = kNoDynamicInfo};
inline constexpr TuningChecks kDynamicThenStatic = {
    .no_static_param = kNoStaticInfo, .no_dynamic_param = kNoDynamicInfo, .dynamic_first = true};
inline constexpr TuningChecks kRegionThenStatic = {
    .no_static_param = kNoStaticInfo, .no_dynamic_param = kNoRegionInfo, .dynamic_first = true};

// The block's message, never null; or InvalidArgument.
template <typename Tuning>
StatusOr<const Tuning*> GetTuning(const TuningBlock& block, const TuningChecks& checks) {
  const Tuning* tuning = IspTuningBlock<Tuning>::GetTuningProto(block);
  if (tuning == nullptr) return InvalidArgumentError(checks.wrong_type);
  const bool lacks_static = !checks.no_static_param.empty() && !tuning->has_static_param();
  const bool lacks_dynamic = !checks.no_dynamic_param.empty() && !tuning->has_dynamic_param();
  if (lacks_dynamic && (checks.dynamic_first || !lacks_static)) return InvalidArgumentError(checks.no_dynamic_param);
  if (lacks_static) return InvalidArgumentError(checks.no_static_param);
  return tuning;
}

// InvalidArgument, with the list's name, when it is shorter.
inline Status RequireValues(std::string_view list, int size, int needed) {
  if (size >= needed) return OkStatus();
  return InvalidArgumentError(StrCat(list, " has ", size, " values, but needs ", needed, "."));
}

// The record that `translate` makes of a built-in tuning. Each place that calls this translates only once.
template <typename Record>
const Record& TranslatedOnce(std::invocable<Record*> auto translate) {
  static const Record record = [&] {
    Record translated;
    const Status status = translate(&translated);
    CHECK(status.ok()) << "A built-in tuning is invalid: " << status;
    return translated;
  }();
  return record;
}

// Truncates. A NaN counts as 0. The limits are a register's, which a float holds exactly.
template <std::floating_point Float>
int32_t CastClamped(Float value, int32_t lowest, int32_t highest) {
  const Float clamped = std::clamp(value, static_cast<Float>(lowest), static_cast<Float>(highest));
  return value == value ? static_cast<int32_t>(clamped) : std::clamp(0, lowest, highest);
}

// These round like Round.
inline int32_t RoundClamped(std::floating_point auto value, int32_t lowest, int32_t highest) {
  return CastClamped(AddHalf(value), lowest, highest);
}

// A rounded number of the tuning in a field of that width. One that the field cannot hold becomes its nearest limit.
inline uint32_t RoundedField(int offset, int width, std::floating_point auto value) {
  return Field(offset, width, RoundClamped(value, 0, (1 << width) - 1));
}

// A fraction of a field's range.
inline int32_t Quantize(float fraction, int32_t full_scale) {
  return RoundClamped(fraction * static_cast<float>(full_scale), 0, full_scale);
}

// The first so many values of a list, which must have them.
template <size_t kCount>
std::array<int32_t, kCount> QuantizeList(const auto& fractions, int32_t full_scale) {
  std::array<int32_t, kCount> codes;
  for (size_t i = 0; i < kCount; ++i) codes[i] = Quantize(fractions[i], full_scale);
  return codes;
}

// Unsigned fixed point in a field of that width.
inline int32_t QuantizeFixed(float value, int width, int fraction_bits) {
  return RoundClamped(value * static_cast<float>(1 << fraction_bits), 0, (1 << width) - 1);
}

// Two fields that are as wide as their full scale needs, at the bits 0 and 16.
inline uint32_t QuantizePair(float low, float high, int32_t full_scale) {
  return Quantize(low, full_scale) | Quantize(high, full_scale) << 16;
}

}  // namespace rezaz
