#include "rezaz_iq/z3_shared/ruz/translators/edgedet_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/edgedet_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {

Status TranslateEdgedet(const TuningBlock& block, EdgedetRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateEdgedet");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<zeruzeve::brackenfold::EdgedetTuning>(block, kRegionThenStatic));
  *out = {.edgedet_bypass = !tuning->enable(), .edgedet_low_power_en = tuning->static_param().enable_low_power()};
  return OkStatus();
}

Status GetDefaultEdgedet(EdgedetRegisters* out, EdgedetMagnitudeRegisters* magnitude) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultEdgedet");
  *out = {};
  *magnitude = {.edgedet_magnitude_control = 0x201};
  return OkStatus();
}

}  // namespace rezaz
