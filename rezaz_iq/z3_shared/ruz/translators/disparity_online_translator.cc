#include "rezaz_iq/z3_shared/ruz/translators/disparity_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/disparity_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::DisparityTuning;

// All others are 0.
constexpr IppReconstRegisters kFixedRegisters = {
    .reconst_factor_long = 16383,
    .reconst_effective_bittage_in = 12,
    .reconst_factor_long_inv = 2048,
    .reconst_factor_long_inv_shift = 1,
    .reconst_thresh_le_high = 16379,
    .reconst_thresh_le_inv = 256,
    .reconst_thresh_se_low = 16379,
    .reconst_thresh_se_high = 16379,
    .reconst_thresh_se_inv = 256,
    .reconst_contrast_long_min_low = 200,
    .reconst_contrast_long_min_high = 120,
    .reconst_contrast_long_slope = 9,
    .reconst_contrast_long_thresh = 16,
    .reconst_prefer_large_long_sel = 10,
    .reconst_thresh_se_simple = 16379,
    .reconst_thresh_inv = 129,
    .reconst_thresh_inv_shifter = 13,
    .reconst_prefer_small_short_sel = 14,
    .reconst_small_short_lm_slope = 4,
    .reconst_ls_mismatch_factor_low = 207,
    .reconst_ls_mismatch_factor_high = 414,
    .reconst_ls_mismatch_min_rb_wgt_low = 128,
    .reconst_ls_mismatch_max_rb_wgt_low = 128,
    .reconst_ls_mismatch_max_rb_wgt_high = 256,
    .reconst_ls_mismatch_limit_low = 256,
    .reconst_ls_mismatch_limit_high = 256,
    .reconst_motion_dtct_hf_power_high = 30,
    .reconst_motion_lm_burnt_thresh = 16379,
    .reconst_contrast_power_save_thr_low_short = 512,
    .reconst_contrast_power_save_thr_high_short = 1024,
    .reconst_contrast_power_save_sel_short = 6,
    .reconst_hf_enhancement_config = 0x1,
    .reconst_enh_g_hf_power = 119,
    .reconst_enh_rb_hf_power = 119,
    .reconst_interpolation_config = 0x3ff0,
    .reconst_grad_slope = 5,
    .reconst_grad_sb_weight = 6,
    .reconst_hvsb_offset = 1024,
    .reconst_hvsb_shift = 5,
    .reconst_lm_filter_size_mode = 2,
    .reconst_filter_size_contrast_thresh_low = 500,
    .reconst_filter_size_contrast_thresh_high = 500,
    .reconst_filter_size_contrast_slope = 6,
    .reconst_hvsb_shift_lm = 4,
    .reconst_omni_lm_clamp_val = 16383,
    .reconst_grad_exp_thr_short = 16379,
    .reconst_grad_exp_sel_slope = 11,
    .reconst_dithering_short_config = 1,
    .reconst_short_lfsr_seed = 11489,
    .reconst_g_recon_hv_en = 1,
    .reconst_g_recon_hv_hf_add = 1,
    .reconst_g_recon_hv_hf_pos_limit = 100,
    .reconst_g_recon_hv_hf_neg_limit = 100,
    .reconst_g_recon_hv_ti_max_limit = 100,
    .reconst_g_recon_hv_ti_min_limit = 100,
    .reconst_enh_hf_max_pos_thres = 119,
    .reconst_contrast_shift = 10,
    .reconst_contrast_power_save_thr_low_long = 512,
    .reconst_contrast_power_save_thr_high_long = 1024,
    .reconst_contrast_power_save_sel_long = 6,
};

uint32_t Threshold(float fraction) { return Quantize(fraction, 4095); }

// Both values rise linearly from 0.
void FillGreenImbalanceLut(float max_slope, float max_threshold, GreenImbalanceLut& lut) {
  constexpr int kEntries = 65;
  const auto code = [](float top, int i, int range) { return RoundClamped(top * i * range / kEntries, 0, range - 1); };
  for (int i = 0; i < kEntries; ++i) {
    lut.lines[i / 2][i % 2 * 2] = code(max_slope, i, 32767);
    lut.lines[i / 2][i % 2 * 2 + 4] = code(max_threshold, i, 15);
  }
}

}  // namespace

Status TranslateDisparity(const TuningBlock& block, const DisparityInputs& inputs, IppReconstDisparityRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateDisparity");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<DisparityTuning>(block, kRegionThenStatic));
  const auto& statics = tuning->static_param();
  const auto& dynamic = tuning->dynamic_param();
  const bool mono = inputs.sensor_type == zeruzeve::SENSOR_TYPE_MONO;
  *out = {
      .reconst_bypass = !tuning->enable(),
      .reconst_exposure_merge_config = 0x201d0 | Flag(0, tuning->enable()) | Flag(16, mono),
      .reconst_pixel_order = 0x10 | BayerPatternToPixelOrder(inputs.bayer_pattern),
      .reconst_disparity_config =
          0x18 | Flag(0, tuning->enable()) | Flag(1, statics.enable_5x7()) | Flag(2, statics.enable_slope_estimation()),
      .reconst_disp_thresh_low = Threshold(dynamic.disparity_threshold_low()),
      .reconst_disp_thresh_high = Threshold(dynamic.disparity_threshold_high()),
      .reconst_max_slope_allowed_low = Threshold(statics.max_slope_allowed_low()),
      .reconst_max_slope_allowed_high = Threshold(statics.max_slope_allowed_high()),
      .reconst_slope_thresh_low = Threshold(dynamic.slope_threshold_low()),
      .reconst_slope_thresh_high = Threshold(dynamic.slope_threshold_high()),
      .reconst_radial =
          Field(0, 8, Quantize(dynamic.radial_power(), 255)) | Field(8, 8, Quantize(dynamic.radial_limit(), 255)),
      .reconst_sensor_width = Field(0, 15, inputs.bayer_width),
      .reconst_sensor_height = Field(0, 15, inputs.bayer_height),
  };
  return OkStatus();
}

Status GetDefaultDisparity(IppReconstDisparityRegisters* out, IppReconstRegisters* fixed) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultDisparity");
  *out = TranslatedOnce<IppReconstDisparityRegisters>([](IppReconstDisparityRegisters* record) {
    return TranslateDisparity(*MakeTuningBlock(MakeDefaultDisparityTuning()),
                              {.bayer_width = 4032, .bayer_height = 3024}, record);
  });
  *fixed = kFixedRegisters;
  return OkStatus();
}

Status TranslateDisparity(const TuningBlock& block, const DisparityInputs& inputs, GreenImbalanceConfigValue* out,
                          GreenImbalanceLut* lut) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateDisparity");
  constexpr TuningChecks kChecks = {.no_static_param = "DisparityTuning proto doesn't have static param!"};
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<DisparityTuning>(block, kChecks));
  if (tuning->enable() && !tuning->has_dynamic_param()) {
    return InvalidArgumentError("DisparityTuning proto doesn't have dynamic param!");
  }
  if (inputs.bayer_width < 1 || inputs.bayer_height < 1) {
    return InvalidArgumentError("bayer_width or bayer_height is not positive!");
  }
  out->SetSwGreenImbalanceEnable(tuning->enable());
  if (!tuning->enable()) return OkStatus();
  out->SetSwGreenImbalanceBayerType(BayerPatternToZ3aaBayerType(inputs.bayer_pattern));
  out->SetSwGreenImbalanceCenterX(inputs.bayer_width / 2);
  out->SetSwGreenImbalanceCenterY(inputs.bayer_height / 2);
  FillGreenImbalanceLut(tuning->static_param().max_slope_allowed_low(),
                        tuning->dynamic_param().disparity_threshold_low(), *lut);
  return OkStatus();
}

}  // namespace rezaz
