#include "rezaz_iq/z3_shared/ruz/translators/dpc_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/dpc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::Camera2Api;
using zeruzeve::brackenfold::DpcDynamicParam;
using zeruzeve::brackenfold::DpcTuning;

constexpr int kCurvePoints = 5;
constexpr uint32_t kBypassed = Flag(0, true) | Flag(4, true);

// All others are 0.
constexpr IppBpcFixedRegisters kFixedRegisters = {
    .dspcltop_burnt_params0 = FieldPair(14, 4000, 2200),
    .dspcltop_burnt_params1 = 2,
    .dspcltop_lcn_param0 = Field(0, 7, 15) | Field(16, 10, 58),
    .dspcltop_lcn_param1 = FieldPair(10, 60, 63),
    .dspcltop_lcn_param2 = FieldPair(10, 69, 75),
    .dspcltop_mismatch_detector_1 = Field(8, 8, 64),
    .dspcltop_dynamic_correction_en = 1,
    .dspcltop_wdr_params = Field(0, 14, 4060) | Field(16, 12, 4095),
    .dspcltop_wdr_params_1 = Field(0, 12, 2048) | Field(16, 2, 3),
    .dspcltop_wdr_params_4 = 1,
    .dspcltop_luma_const = Field(0, 6, 20) | Field(8, 6, 20),
    .dspcltop_update_mask_en = 1,
    .dspcltop_orientation_2 = Flag(8, true) | Field(16, 5, 10),
    .dspcltop_radial_compensation_2 = Field(0, 10, 800) | Field(28, 4, 4),
    .dspcltop_mismatch_reductionfact = Field(0, 8, 36) | Field(8, 7, 60) | Field(15, 5, 4) | Field(20, 12, 100),
    .dspcltop_predspcl = 1,
    .dspcltop_reducepdthresh = Field(0, 15, 380) | Field(16, 8, 128),
    .dspcltop_dirmaxnummasked = 8,
    .dspcltop_usemedianforstd = 1,
    .dspcltop_dynamiclvllimithot = Field(0, 3, 2) | Field(4, 3, 2),
    .dspcltop_bstdtoavgth = Flag(0, true) | Field(16, 8, 16),
    .dspcltop_mainnberrfact = 160,
    .dspcltop_mainmemmindirscore = Field(0, 14, 256) | Field(16, 4, 8),
    .dspcltop_directmaindirthresh = Field(0, 8, 24) | Field(8, 5, 24),
    .dspcltop_mainomnitoltheshgreen00 = FieldPair(14, 32, 44),
    .dspcltop_mainomnitoltheshgreen02 = FieldPair(14, 56, 80),
    .dspcltop_mainomnitoltheshgreen04 = 128,
    .dspcltop_mainomnitolthreshrb00 = FieldPair(14, 16, 20),
    .dspcltop_mainomnitolthreshrb02 = FieldPair(14, 28, 40),
    .dspcltop_mainomnitolthreshrb04 = 64,
};

Status TranslateCurves(const DpcDynamicParam& dynamic, IppBpcRegisters* out) {
  for (const auto* curve :
       {&dynamic.predespeckle_main_thresholds(), &dynamic.direction_effective_thresholds(),
        &dynamic.dir_base_thresholds(), &dynamic.omni_dynamic_threshold_weights(), &dynamic.omni_std_thresholds(),
        &dynamic.omni_tol_var_green_scales(), &dynamic.omni_tol_var_rb_scales()}) {
    if (curve->size() != kCurvePoints) return InvalidArgumentError("dpc size is wrong: " + dynamic.DebugString());
  }
  const auto levels = [](const auto& curve) { return PackWords<2>(QuantizeList<kCurvePoints>(curve, 16383)); };
  const auto bytes = [](const auto& curve, int scale) {
    return PackWords<4>(QuantizeList<kCurvePoints>(curve, scale));
  };
  out->dspcltop_pdmainthresh = levels(dynamic.predespeckle_main_thresholds());
  out->dspcltop_direffectivethresh = bytes(dynamic.direction_effective_thresholds(), 255);
  out->dspcltop_mainomnistdthresh = levels(dynamic.omni_std_thresholds());
  out->dspcltop_mainomnidynamicthresh = levels(dynamic.omni_dynamic_threshold_weights());
  out->dspcltop_mainomnitolvatscalegreen = bytes(dynamic.omni_tol_var_green_scales(), 127);
  out->dspcltop_mainomnitolvarscalerb = bytes(dynamic.omni_tol_var_rb_scales(), 127);
  out->dspcltop_mainbasethresh = levels(dynamic.dir_base_thresholds());
  return OkStatus();
}

}  // namespace

Status TranslateDpc(const TuningBlock& block, const DpcInputs& inputs, IppBpcRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateDpc");
  out->dspcltop_exposure_order = Flag(4, true) | BayerPatternToPixelOrder(inputs.bayer_pattern);
  out->dspcltop_radial_compensation = Field(16, 15, inputs.bayer_width);
  out->dspcltop_radial_compensation_1 = Field(0, 15, inputs.bayer_height) | Field(16, 6, 1);
  out->dspcltop_memory_speckles_corr_1 = Field(16, 15, inputs.bayer_width);
  out->dspcltop_memory_speckles_corr_2 = Field(0, 15, inputs.bayer_height);
  out->dspcltop_misc_mode_en = Flag(0, true) | Flag(1, inputs.sensor_type == zeruzeve::SENSOR_TYPE_MONO);
  if (inputs.hot_pixel_mode == Camera2Api::CAMERA2_MODE_OFF) {
    out->dspcltop_bypass = kBypassed;
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<DpcTuning>(block, kRegionThenStatic));
  const DpcDynamicParam& dynamic = tuning->dynamic_param();
  out->dspcltop_bypass = tuning->enable() ? 0 : kBypassed;
  out->dspcltop_local_contrast_luma = Quantize(dynamic.contrast_diff_factor(), 127);
  out->dspcltop_contrast_thresh_long = out->dspcltop_local_contrast_luma;
  out->dspcltop_max_mask_level = Quantize(dynamic.max_mask_level(), 4);
  return TranslateCurves(dynamic, out);
}

Status GetDefaultDpc(IppBpcRegisters* out, IppBpcFixedRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultDpc");
  *out = TranslatedOnce<IppBpcRegisters>([](IppBpcRegisters* record) {
    return TranslateDpc(*MakeTuningBlock(MakeDefaultDpcTuning()), {.bayer_width = 4032, .bayer_height = 3024}, record);
  });
  *fixed = kFixedRegisters;
  return OkStatus();
}

Status TranslateDpc(const TuningBlock& block, const DpcInputs& inputs, DpcConfigValue* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateDpc");
  if (out == nullptr) return InvalidArgumentError("Z3AA algo params is null.");
  out->SetSwDpcBayerType(BayerPatternToZ3aaBayerType(inputs.bayer_pattern));
  if (inputs.hot_pixel_mode == Camera2Api::CAMERA2_MODE_OFF) {
    out->SetSwDpcEnable(false);
    return OkStatus();
  }
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<DpcTuning>(block, kStaticThenDynamic));
  if (inputs.bayer_width < 1 || inputs.bayer_height < 1) {
    return InvalidArgumentError("bayer_width or bayer_height is not positive!");
  }
  const float threshold = tuning->dynamic_param().z3aa_dpc_threshold();
  out->SetSwDpcEnable(tuning->enable());
  out->SetSwDpcLowerBoundMultiplier(Quantize(1 - threshold, 38));
  out->SetSwDpcUpperBoundMultiplier(Quantize(threshold, 21));
  out->SetSwDpcLargerThanMeanThreshold(Quantize(1 - threshold, 6554));
  out->SetSwDpcSmallerThanMeanThreshold(Quantize(1 - threshold, 4915));
  out->SetSwDpcRangeMultiplier(Quantize(1 - threshold, 19));
  out->SetSwDpcGradientMultiplier(Quantize(1 - threshold, 32));
  return OkStatus();
}

}  // namespace rezaz
