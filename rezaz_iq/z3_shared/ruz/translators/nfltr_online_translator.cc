/*
 * Turns the frame's white balance gains and Bayer pattern into the noise filter's gain and pixel
 * order registers; of the tuning's own values only `enable` is used, for the bypass.
 */
#include "rezaz_iq/z3_shared/ruz/translators/nfltr_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/nfltr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

// NaN fails the comparison too and counts as 1, so InverseGain never gets a zero to divide by.
float UsableGain(float gain) { return gain > 0 ? gain : 1; }

// In 32nds: a gain of 1 gives 32, a gain of 2 gives 16.
uint32_t InverseGain(float gain) { return RoundedField(0, 6, 32 / gain); }

}  // namespace

Status TranslateNfltr(const TuningBlock& block, const NfltrFrameInputs& inputs, NfltrGainRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateNfltr");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<zeruzeve::brackenfold::NfltrTuning>(block, kRegionThenStatic));
  // The two greens share one register, so their gains are averaged before the inversion: 1 and 3
  // give 32 / 2 = 16.
  const auto [r, gr, gb, b] = inputs.wb;
  *out = {
      .nfltr_bypass = !tuning->enable(),
      .nfltr_r_inv_gain = InverseGain(UsableGain(r)),
      .nfltr_g_inv_gain = InverseGain((UsableGain(gr) + UsableGain(gb)) / 2),
      .nfltr_b_inv_gain = InverseGain(UsableGain(b)),
      .nfltr_pixel_order = BayerPatternToPixelOrder(inputs.bayer_pattern),
  };
  return OkStatus();
}

Status GetDefaultNfltr(NfltrGainRegisters* out, NfltrConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultNfltr");
  *out = {.nfltr_r_inv_gain = 30, .nfltr_g_inv_gain = 32, .nfltr_b_inv_gain = 18, .nfltr_pixel_order = 1};
  *config = {.nfltr_config = 0x3f, .nfltr_disparity_thrsh = 3, .nfltr_slash_fix_thrsh = 12};
  return OkStatus();
}

}  // namespace rezaz
