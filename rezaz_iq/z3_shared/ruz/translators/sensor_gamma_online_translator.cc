/*
 * Turns a sensor gamma curve of 129 points into tables for two consumers, the pre-processor and
 * the statistics engine. Both translators take their curve from GetCurve but code it differently.
 * The pre-processor's table counts 1.0 as 16384 and ends with a step, while the statistics
 * engine's lut counts it as 32768 and holds a plain value in each entry. The pre-processor's x
 * positions come separately, from GetDefaultSensorGammaPro.
 */
#include "rezaz_iq/z3_shared/ruz/translators/sensor_gamma_online_translator.h"

#include <algorithm>
#include <array>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/sensor_gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::SensorGammaTuning;

constexpr int kSegments = 128;
using Curve = std::array<float, kSegments + 1>;

Curve LinearCurve() {
  Curve curve;
  for (int i = 0; i <= kSegments; ++i) curve[i] = static_cast<float>(i) / kSegments;
  return curve;
}

// Missing dynamic parameters are logged and replaced by a straight line, but a curve of the wrong
// length is an error.
StatusOr<Curve> GetCurve(const SensorGammaTuning& tuning) {
  if (!tuning.has_dynamic_param()) {
    LOG(ERROR) << "Sensor Gamma doesn't have dynamic parameters. Set it to linear.";
    return LinearCurve();
  }
  const auto& gamma_y = tuning.dynamic_param().gamma_y();
  Curve curve;
  // The copy below does not check its destination, so a longer list has to be refused first.
  if (gamma_y.size() != curve.size()) {
    return InvalidArgumentErrorBuilder() << "Gamma y size is wrong! can't be converted to hardware lut: "
                                         << gamma_y.size();
  }
  std::ranges::copy(gamma_y, curve.begin());
  return curve;
}

// The first 128 entries are values and the last is the step from entry 127. For the straight line
// that is 16384 - 16256 = 128.
std::array<uint16_t, kSegments + 1> ToIppTable(const Curve& curve) {
  constexpr float kFullScale = 16384;
  constexpr int32_t kHighest = 32767;
  std::array<uint16_t, kSegments + 1> table;
  for (int i = 0; i < kSegments; ++i) table[i] = RoundClamped(curve[i] * kFullScale, 0, kHighest);
  const int32_t last = table[kSegments - 1];
  // The lower limit keeps the step from going negative, which would wrap in the unsigned table;
  // the upper one keeps it within kHighest.
  table[kSegments] = RoundClamped(curve[kSegments] * kFullScale, last, last + kHighest) - last;
  return table;
}

}  // namespace

Status TranslateSensorGammaPro(const TuningBlock& block, IppSensorGammaRegisters* out, bool apply_tuning) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateSensorGammaPro");
  if (!apply_tuning) {
    out->sensor_gamma_bypass = 1;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<SensorGammaTuning>(block, kTypeOnly));
  out->sensor_gamma_bypass = !tuning->enable();
  // The table is left as it was, and the curve is not checked.
  if (!tuning->enable()) return OkStatus();
  ASSIGN_OR_RETURN(const Curve curve, GetCurve(*tuning));
  out->sensor_gamma_r_gamma_tbl = ToIppTable(curve);
  return OkStatus();
}

Status GetDefaultSensorGammaPro(IppSensorGammaFixedRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultSensorGammaPro");
  *fixed = {.sensor_gamma_pedestal = FieldPair(14, 1024, 1024), .sensor_gamma_x_pnts_tbl = ToIppTable(LinearCurve())};
  return OkStatus();
}

Status TranslateSensorGamma(const TuningBlock& block, zeruzeve::BayerPattern bayer_pattern,
                            LinearizationConfigValue* out, LinearizationLut* lut, bool apply_tuning) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateSensorGamma");
  // The lookup comes before apply_tuning is considered, so its failure is returned in either case.
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<SensorGammaTuning>(block, kTypeOnly));
  const bool enable = apply_tuning && tuning->enable();
  out->SetSwLinearizationEnable(enable);
  if (!enable) return OkStatus();
  out->SetSwLinearizationBayerType(BayerPatternToZ3aaBayerType(bayer_pattern));
  ASSIGN_OR_RETURN(const Curve curve, GetCurve(*tuning));
  // Unlike ToIppTable, the last entry is a value too. All channels of an entry get the same one.
  for (int i = 0; i <= kSegments; ++i) lut->entries[i].fill(Quantize(curve[i], 32768));
  return OkStatus();
}

}  // namespace rezaz
