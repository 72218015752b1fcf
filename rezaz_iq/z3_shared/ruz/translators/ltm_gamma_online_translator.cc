/*
 * Builds gain curves over brightness from the green channel of a gamma tuning. ComputeGains
 * samples green at even steps through GreenAt and maps it to the range from 4096 to 16384;
 * TranslateLtmGamma writes the same gains for noise and for sharpening. It replaces the whole
 * record after the last check, so an error leaves it untouched. GetDefaultLtmGamma runs that
 * translation on built-in tunings and gives the third curve equal input and output points.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ltm_gamma_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_curve.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::GammaTuning;
using zeruzeve::brackenfold::LtmTuning;

constexpr int kLast = 31;

constexpr LtmGammaTable kInputPoints = [] {
  LtmGammaTable table;
  for (int i = 0; i < kLast; ++i) table[i] = 2048 * i;
  // The end of the scale, 65536, does not fit 16 bits, but the step to it does: 65536 - 61440 =
  // 4096.
  table[kLast] = 65536 - table[kLast - 1];
  return table;
}();

// Outside its points the curve is a line through the origin.
StatusOr<float> GreenAt(const GammaTuning& gamma, GammaSampler& sampler, float x) {
  const GammaValues& inputs = gamma.static_param().gamma_x();
  const GammaValues& green = gamma.dynamic_param().gamma_g();
  // ComputeGains asks for no x below 1 / 32, so a first input of 0 never reaches this division.
  if (x <= inputs[0]) return green[0] * x / inputs[0];
  const int last = inputs.size() - 1;
  if (x > inputs[last]) return x * (green[last] - green[last - 1]) / (inputs[last] - inputs[last - 1]);
  ASSIGN_OR_RETURN(const GammaSample sample, sampler.At(x));
  return sample.Of(green);
}

// The first points lie at and below black, and have the lowest gain.
StatusOr<LtmGammaTable> ComputeGains(const GammaTuning& gamma) {
  constexpr int kBlack = 2;
  constexpr int32_t kLowestGain = 4096;
  constexpr int32_t kFullScale = 16384;
  constexpr int32_t kRange = kFullScale - kLowestGain;
  LtmGammaTable gains;
  gains.fill(kLowestGain);
  GammaSampler sampler(gamma.static_param().gamma_x());
  // Point 3 samples green at 1 / 32 and point 30 at 28 / 32.
  for (int i = kBlack + 1; i < kLast; ++i) {
    ASSIGN_OR_RETURN(const float green, GreenAt(gamma, sampler, (i - kBlack) / 32.0f));
    // Green 0.5 adds 6144 and gives 10240. The cap at kRange - 1 holds a gain to 16383, so the
    // final step is at least 1.
    gains[i] += RoundClamped(green * kRange, 0, kRange - 1);
  }
  gains[kLast] = kFullScale - gains[kLast - 1];
  return gains;
}

}  // namespace

Status TranslateLtmGamma(const TuningBlock& ltm_block, const TuningBlock& gamma_block, LtmGammaRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateLtmGamma");
  constexpr TuningChecks kLtmChecks = {.no_static_param = "Ltm tuning data doesn't have static info."};
  ASSIGN_OR_RETURN(const auto* ltm, GetTuning<LtmTuning>(ltm_block, kLtmChecks));
  ASSIGN_OR_RETURN(const auto* gamma, GetTuning<GammaTuning>(gamma_block, kRegionThenStatic));
  // Needed before ComputeGains, because GreenAt indexes the inputs and the green values without
  // checks of its own.
  RETURN_IF_ERROR(CheckGammaSizes(*gamma));
  ASSIGN_OR_RETURN(const LtmGammaTable gains, ComputeGains(*gamma));
  *out = {
      .ltm_gamma_bypass = !ltm->enable() && !gamma->enable(),
      .ltm_gamma_isp_ltm_gamma_config = gamma->enable(),
      .ltm_gamma_noise_gain_x_pnts_tbl = kInputPoints,
      .ltm_gamma_noise_gain_y_pnts_tbl = gains,
      .ltm_gamma_sharp_gain_x_pnts_tbl = kInputPoints,
      .ltm_gamma_sharp_gain_y_pnts_tbl = gains,
  };
  return OkStatus();
}

Status GetDefaultLtmGamma(LtmGammaRegisters* out, LtmGammaStkRegisters* stk) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultLtmGamma");
  *out = TranslatedOnce<LtmGammaRegisters>([](LtmGammaRegisters* record) {
    return TranslateLtmGamma(*MakeTuningBlock(MakeDefaultLtmTuning()), *MakeTuningBlock(MakeDefaultGammaTuning()),
                             record);
  });
  *stk = {kInputPoints, kInputPoints};
  return OkStatus();
}

}  // namespace rezaz
