#include "rezaz_iq/z3_shared/ruz/translators/sharp_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/sharp_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {

Status TranslateSharpB0(const TuningBlock& block, zeruzeve::BayerPattern bayer_pattern, SharpRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateSharpB0");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<zeruzeve::brackenfold::SharpTuning>(block, kRegionThenStatic));
  const auto& dynamic = tuning->dynamic_param();
  const float suppression = dynamic.lc_suppression();
  *out = {
      .sharp_bypass = !tuning->enable(),
      .sharp_low_power_en = tuning->static_param().enable_low_power(),
      .sharp_local_contrast_control = Field(1, 6, Quantize(dynamic.lc_power(), 63)) | Field(7, 6, 2) |
                                      Field(13, 5, 0x1f) | Field(21, 10, Quantize(dynamic.lc_threshold(), 1023)),
      .sharp_curve_params =
          Field(0, 10, 128) | Field(10, 9, RoundClamped(255 * (1 - suppression) - 255 * suppression, -256, 255)),
      .sharp_pixel_order = BayerPatternToPixelOrder(bayer_pattern),
  };
  return OkStatus();
}

Status GetDefaultSharpB0(SharpRegisters* out, SharpDetailRegisters* detail) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultSharpB0");
  *out = TranslatedOnce<SharpRegisters>([](SharpRegisters* record) {
    return TranslateSharpB0(*MakeTuningBlock(MakeDefaultSharpTuning()), zeruzeve::RGGB, record);
  });
  *detail = {
      .sharp_local_contrast = 0x04081000,
      .sharp_sharpening_config = 0x3,
      .sharp_dir_multiplier = 64,
      .sharp_dirlum_detect_thresh = 15,
      .sharp_dirlum_detect_power = 8,
      .sharp_generate_gf_sharp_en = 1,
      .sharp_gfsharp_epsilon = 1048,
      .sharp_gfsharp_luma_th = 256,
      .sharp_gfsharp_luma_gain = Field(0, 13, 4) | Field(13, 12, 1024),
  };
  return OkStatus();
}

}  // namespace rezaz
