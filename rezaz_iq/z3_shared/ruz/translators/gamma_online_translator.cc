#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_curve.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::GammaTuning;
using Table = std::array<uint16_t, kGammaPoints>;

constexpr int kLast = kGammaPoints - 1;
constexpr int kAppliedCurvePoints = 64;

// One channel of a request's curve at these inputs. Its end segments go on beyond its ends.
Status Resample(const std::vector<PointF>& points, std::string_view name, const GammaValues& inputs,
                GammaValues* outputs) {
  const size_t last = points.size() - 1;
  size_t found = 0;
  for (const float x : inputs) {
    if (x > points[last].x) found = last;
    for (size_t k = found; k < last; ++k) {
      if (points[k].x <= x && x <= points[k + 1].x) {
        found = k;
        break;
      }
    }
    const size_t segment = std::min(found, last - 1);
    const PointF& from = points[segment];
    const PointF& to = points[segment + 1];
    if (!(to.x > from.x)) {
      return InvalidArgumentErrorBuilder()
             << "tonemap_curve." << name << "[" << segment + 1 << "].x must be larger than [" << segment
             << "].x in tuning data. " << to.x << " " << from.x;
    }
    const float t = (to.x - x) / (to.x - from.x);
    outputs->Add(std::clamp(t * from.y + (1 - t) * to.y, 0.0f, 1.0f));
  }
  return OkStatus();
}

StatusOr<GammaTuning> ConvertTonemapCurveToGammaTuning(const TonemapCurveData& curve) {
  if (curve.red.size() < 2 || curve.green.size() < 2 || curve.blue.size() < 2) {
    return InvalidArgumentError("Tone map curve should have at least 2 data!");
  }
  GammaTuning tuning;
  tuning.set_enable(true);
  GammaValues& x = *tuning.mutable_static_param()->mutable_gamma_x();
  for (int i = 0; i < kGammaPoints; ++i) x.Add(static_cast<float>(i) / kGammaPoints);
  RETURN_IF_ERROR(Resample(curve.red, "red", x, tuning.mutable_dynamic_param()->mutable_gamma_r()));
  RETURN_IF_ERROR(Resample(curve.green, "green", x, tuning.mutable_dynamic_param()->mutable_gamma_g()));
  RETURN_IF_ERROR(Resample(curve.blue, "blue", x, tuning.mutable_dynamic_param()->mutable_gamma_b()));
  return tuning;
}

StatusOr<TonemapCurveData> BuildTonemapCurveFromGammaTuning(const GammaTuning& tuning) {
  TonemapCurveData curve;
  for (auto* channel : {&curve.red, &curve.green, &curve.blue}) channel->resize(kAppliedCurvePoints);
  GammaSampler sampler(tuning.static_param().gamma_x());
  for (int i = 0; i < kAppliedCurvePoints; ++i) {
    const float x = static_cast<float>(i) / (kAppliedCurvePoints - 1);
    ASSIGN_OR_RETURN(const GammaSample sample, sampler.At(x));
    const auto point = [&](const GammaValues& values) { return PointF{x, std::clamp(sample.Of(values), 0.0f, 1.0f)}; };
    curve.red[i] = point(tuning.dynamic_param().gamma_r());
    curve.green[i] = point(tuning.dynamic_param().gamma_g());
    curve.blue[i] = point(tuning.dynamic_param().gamma_b());
  }
  return curve;
}

// Returns whether the last step falls.
bool FillTable(const GammaValues& values, Table& table) {
  constexpr int32_t kFullScale = 16384;
  for (int i = 0; i < kGammaPoints; ++i) table[i] = Quantize(values[i], kFullScale);
  const int step = table[kLast] - table[kLast - 1];
  table[kLast] = std::abs(step);
  return step < 0;
}

Status FillRegisters(const GammaTuning& tuning, GammaRgbRegisters* out) {
  out->gamma_rgb_bypass = !tuning.enable();
  out->gamma_rgb_r_delta_sign = FillTable(tuning.dynamic_param().gamma_r(), out->gamma_rgb_r_gamma_tbl);
  out->gamma_rgb_g_delta_sign = FillTable(tuning.dynamic_param().gamma_g(), out->gamma_rgb_g_gamma_tbl);
  out->gamma_rgb_b_delta_sign = FillTable(tuning.dynamic_param().gamma_b(), out->gamma_rgb_b_gamma_tbl);
  if (FillTable(tuning.static_param().gamma_x(), out->gamma_rgb_x_pnts_tbl))
    return InvalidArgumentError("Last gamma_x can't be negative!");
  return OkStatus();
}

// Steps of 1/256 up to 1/8; then 16 steps for each doubling. To six decimal places.
const std::array<float, 81>& Z3aaInputs() {
  static const auto inputs = [] {
    std::array<float, 81> inputs;
    for (int i = 0; i < std::ssize(inputs); ++i) {
      const double x = i <= 32 ? i / 256.0 : std::ldexp(16 + i % 16, i / 16 - 9);
      inputs[i] = std::nearbyint(x * 1e6) / 1e6;
    }
    return inputs;
  }();
  return inputs;
}

Status FillZ3aaRegisters(const GammaTuning& tuning, GammaConfigValue* out, Z3aaGammaLut* lut) {
  out->SetSwGammaEnable(tuning.enable());
  if (!tuning.enable()) return OkStatus();
  const GammaValues& x = tuning.static_param().gamma_x();
  const GammaValues& green = tuning.dynamic_param().gamma_g();
  RETURN_IF_ERROR(RequireValues("gamma_x", x.size(), 2));
  RETURN_IF_ERROR(RequireValues("gamma_g", green.size(), x.size()));
  *lut = {};
  GammaSampler sampler(x);
  for (int i = 0; const float input : Z3aaInputs()) {
    ASSIGN_OR_RETURN(const GammaSample sample, sampler.At(input));
    lut->entries[i++] = QuantizeFixed(sample.Of(green), 15, 15);
  }
  return OkStatus();
}

}  // namespace

Status TranslateGamma(const TuningBlock& block, const TonemapConfig& config, GammaRgbRegisters* out,
                      TonemapCurveData* applied_curve) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateGamma");
  if (config.mode == TonemapMode::kContrastCurve) {
    ASSIGN_OR_RETURN(const GammaTuning requested, ConvertTonemapCurveToGammaTuning(config.curve));
    *applied_curve = config.curve;
    return FillRegisters(requested, out);
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<GammaTuning>(block, kRegionThenStatic));
  RETURN_IF_ERROR(CheckGammaSizes(*tuning));
  ASSIGN_OR_RETURN(*applied_curve, BuildTonemapCurveFromGammaTuning(*tuning));
  return FillRegisters(*tuning, out);
}

Status GetDefaultGamma(GammaRgbRegisters* out, GammaRgbPedestalRegisters* pedestal) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultGamma");
  *out = TranslatedOnce<GammaRgbRegisters>(
      [](GammaRgbRegisters* record) { return FillRegisters(MakeDefaultGammaTuning(), record); });
  *pedestal = {};
  return OkStatus();
}

Status TranslateGamma(const TuningBlock& block, const TonemapConfig& config, GammaConfigValue* out, Z3aaGammaLut* lut) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateGamma");
  if (config.mode == TonemapMode::kContrastCurve) {
    ASSIGN_OR_RETURN(const GammaTuning requested, ConvertTonemapCurveToGammaTuning(config.curve));
    return FillZ3aaRegisters(requested, out, lut);
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<GammaTuning>(block, kRegionThenStatic));
  return FillZ3aaRegisters(*tuning, out, lut);
}

}  // namespace rezaz
