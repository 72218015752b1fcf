#include "rezaz_iq/z3_shared/ruz/translators/blc_online_translator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::BlcDynamicParam;
using zeruzeve::brackenfold::BlcTuning;
using Offsets = google::protobuf::RepeatedField<float>;

constexpr float kMaxDigitalGain = 32;

constexpr int kIppBitDepth = 14;
constexpr int kIppFullScale = (1 << kIppBitDepth) - 1;
constexpr int kIppSlots = 16;
constexpr int kIppEntryWidth = 15;

constexpr int kZ3aaBitDepth = 15;
constexpr double kZ3aaFullScale = 1 << kZ3aaBitDepth;
constexpr std::string_view kNoDynamicParam = "BlcTuning proto doesn't have dynamic param!";

std::array<const Offsets*, 4> OffsetsByChannel(const BlcDynamicParam& dynamic) {
  return {&dynamic.offsets_r(), &dynamic.offsets_gr(), &dynamic.offsets_gb(), &dynamic.offsets_b()};
}

// In the raster order of the 2 x 2 cell: RGGB, mirrored so that red comes to its place.
std::array<const Offsets*, 4> OffsetsByPosition(const BlcDynamicParam& dynamic, zeruzeve::BayerPattern pattern) {
  const std::array<const Offsets*, 4> channels = OffsetsByChannel(dynamic);
  const uint32_t red = BayerPatternToZ3aaBayerType(pattern);
  return {channels[red], channels[red ^ 1], channels[red ^ 2], channels[red ^ 3]};
}

bool HasEveryChannel(const BlcDynamicParam& dynamic) {
  return std::ranges::none_of(OffsetsByChannel(dynamic), &Offsets::empty);
}

Status WrongOffsetsSize(const BlcDynamicParam& dynamic) {
  return InvalidArgumentError("Offsets size is wrong: " + dynamic.DebugString());
}

void LogCappedGain(float digital_gain, double stretch_gain) {
  LOG(ERROR) << "Max digital gain * stretch_gain should be under" << kMaxDigitalGain
             << ". If not, it is capped to kMaxDigitalGain: " << digital_gain << " " << stretch_gain;
}

// What the pre-processor subtracts from each pixel of the 4 x 4 period.
StatusOr<std::array<int32_t, kIppSlots>> ComputeSlotOffsets(const BlcDynamicParam& dynamic, const BlcInputs& inputs) {
  const std::array<const Offsets*, 4> positions = OffsetsByPosition(dynamic, inputs.bayer_pattern);
  const bool quad = inputs.sensor_type == zeruzeve::SENSOR_TYPE_QUAD_BAYER;
  std::array<int32_t, kIppSlots> slots;
  for (int position = 0; position < 4; ++position) {
    if (positions[position]->size() != 4) return WrongOffsetsSize(dynamic);
    for (int k = 0; k < 4; ++k) {
      // The period has four squares of 2 x 2. Each is one colour of a quad sensor, or one cell of any other.
      const int square = quad ? position : k;
      const int pixel = quad ? k : position;
      const int slot = (square / 2 * 2 + pixel / 2) * 4 + square % 2 * 2 + pixel % 2;
      const float offset = positions[position]->Get(k);
      slots[slot] = Round(std::ldexp(offset, kIppBitDepth - inputs.sensor_bit_depth));
      if (slots[slot] >= kIppFullScale || slots[slot] <= -kIppFullScale) {
        return InvalidArgumentErrorBuilder()
               << "Black level " << offset << " leaves no range at a bit depth of " << inputs.sensor_bit_depth;
      }
    }
  }
  return slots;
}

float IppStretchGain(int32_t offset) { return static_cast<float>(kIppFullScale) / (kIppFullScale - offset); }

// For r, gr, gb and b, at the statistics engine's scale.
struct OffsetsAndStretchGains {
  std::array<double, 4> offsets;
  std::array<double, 4> stretch_gains;
};

StatusOr<OffsetsAndStretchGains> ComputeBlcOffsetsAndStretchGain(const BlcDynamicParam& dynamic,
                                                                 int32_t sensor_bit_depth) {
  if (sensor_bit_depth > kZ3aaBitDepth) {
    return InvalidArgumentErrorBuilder() << "Sensor bit depth is larger than z3aa pipeline!" << sensor_bit_depth;
  }
  if (!HasEveryChannel(dynamic)) return WrongOffsetsSize(dynamic);
  const std::array<const Offsets*, 4> channels = OffsetsByChannel(dynamic);
  OffsetsAndStretchGains result;
  for (int c = 0; c < 4; ++c) {
    const double offset = std::ldexp(channels[c]->Get(0), kZ3aaBitDepth - sensor_bit_depth);
    if (offset > kZ3aaFullScale) {
      return InvalidArgumentErrorBuilder() << "Offset is too large to calculate stretch gain! " << offset;
    }
    result.offsets[c] = std::max(0.0, offset);
    result.stretch_gains[c] = kZ3aaFullScale / (kZ3aaFullScale - result.offsets[c]);
  }
  return result;
}

}  // namespace

Status TranslateBlc(const TuningBlock& block, const BlcInputs& inputs, IppBlcRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateBlc");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<BlcTuning>(block, kRegionThenStatic));
  if (inputs.sensor_bit_depth < 1 || inputs.sensor_bit_depth > 16) {
    return InvalidArgumentErrorBuilder() << "Sensor bit depth doesn't match with hardware pipeline "
                                         << inputs.sensor_bit_depth;
  }
  ASSIGN_OR_RETURN(const auto offsets, ComputeSlotOffsets(tuning->dynamic_param(), inputs));
  float gain = inputs.digital_gain;
  if (gain < 1) return InvalidArgumentErrorBuilder() << "digital_gain should be higher than 1.0f " << gain;

  const float stretch = IppStretchGain(std::ranges::max(offsets));
  const int shift = gain * stretch < 16 ? 4 : 5;
  if (!(gain * stretch < kMaxDigitalGain)) {
    LogCappedGain(gain, stretch);
    gain = kMaxDigitalGain / stretch;
  }

  out->blc_bypass = !tuning->enable();
  out->blc_config = Flag(0, inputs.sensor_type == zeruzeve::SENSOR_TYPE_MONO) | Flag(1, true) | Flag(2, true);
  out->blc_periodic_gain_shift = shift;
  for (int slot = 0; slot < kIppSlots; ++slot) {
    const float code = std::ldexp(IppStretchGain(offsets[slot]) * gain, kIppBitDepth - shift);
    out->blc_periodic_offsets_before_gain[slot] = Field(0, kIppEntryWidth, -offsets[slot]);
    out->blc_periodic_gains[slot] = Field(0, kIppEntryWidth, SaturatingCast<uint32_t>(code));
  }
  return OkStatus();
}

Status GetDefaultBlc(IppBlcRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultBlc");
  *out = TranslatedOnce<IppBlcRegisters>([](IppBlcRegisters* record) {
    return TranslateBlc(*MakeTuningBlock(MakeDefaultBlcTuning()), {.sensor_bit_depth = 10}, record);
  });
  return OkStatus();
}

Status TranslateBlc(const TuningBlock& block, const BlcInputs& inputs, BlcConfigValue* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateBlc");
  if (out == nullptr) return InvalidArgumentError(kOutputIsNull);
  constexpr TuningChecks kChecks = {.no_static_param = "BlcTuning proto doesn't have static param!",
                                    .no_dynamic_param = kNoDynamicParam};
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<BlcTuning>(block, kChecks));
  ASSIGN_OR_RETURN(const auto levels,
                   ComputeBlcOffsetsAndStretchGain(tuning->dynamic_param(), inputs.sensor_bit_depth));
  out->SetSwBlcEnable(tuning->enable());
  out->SetSwBlcBayerType(BayerPatternToZ3aaBayerType(inputs.bayer_pattern));
  out->SetSwBlcParamOffsetR(SaturatingCast<uint16_t>(levels.offsets[0]));
  out->SetSwBlcParamOffsetGr(SaturatingCast<uint16_t>(levels.offsets[1]));
  out->SetSwBlcParamOffsetGb(SaturatingCast<uint16_t>(levels.offsets[2]));
  out->SetSwBlcParamOffsetB(SaturatingCast<uint16_t>(levels.offsets[3]));
  return OkStatus();
}

Status TranslateBlc(const TuningBlock& block, const BlcInputs& inputs, DgConfigValue* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateBlc");
  if (out == nullptr) return InvalidArgumentError(kOutputIsNull);
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<BlcTuning>(block, {.no_dynamic_param = kNoDynamicParam}));
  ASSIGN_OR_RETURN(const auto levels,
                   ComputeBlcOffsetsAndStretchGain(tuning->dynamic_param(), inputs.sensor_bit_depth));
  if (!(inputs.digital_gain >= 1)) return InvalidArgumentError("Digital gain is lower than 1!");
  out->SetSwDgEnable(true);
  out->SetSwDgBayerType(BayerPatternToZ3aaBayerType(inputs.bayer_pattern));
  for (int channel = 0; channel < 4; ++channel) {
    const double stretch = levels.stretch_gains[channel];
    float gain = inputs.digital_gain;
    if (stretch * gain > kMaxDigitalGain) {
      LogCappedGain(gain, stretch);
      gain = kMaxDigitalGain / stretch;
    }
    constexpr double kUnitGain = 1 << 16;
    out->SetSwDgainChannel(channel, std::max(SaturatingCast<uint32_t>(stretch * gain * kUnitGain), 1u));
  }
  return OkStatus();
}

std::array<float, 4> GetBlcBlackLevel(const TuningBlock& block, zeruzeve::BayerPattern bayer_pattern) {
  const BlcTuning* tuning = IspTuningBlock<BlcTuning>::GetTuningProto(block);
  if (tuning == nullptr || !HasEveryChannel(tuning->dynamic_param())) {
    LOG(ERROR) << "Blc tuning block is empty. Return default 64 value for offsets.";
    return {64, 64, 64, 64};
  }
  const std::array<const Offsets*, 4> positions = OffsetsByPosition(tuning->dynamic_param(), bayer_pattern);
  return {positions[0]->Get(0), positions[1]->Get(0), positions[2]->Get(0), positions[3]->Get(0)};
}

}  // namespace rezaz
