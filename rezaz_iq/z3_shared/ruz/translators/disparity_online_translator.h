// "DisparityTuning": evens out the two green channels, in the raw pre-processor's reconstruction block and in the
// green-imbalance block of the statistics engine.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

class GreenImbalanceConfigValue;

struct DisparityInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  zeruzeve::SensorType sensor_type = zeruzeve::SENSOR_TYPE_BAYER;
  int32_t sensor_bit_depth = 0;  // for the data dump only
  float digital_gain = 1;        // for the data dump only
  int32_t bayer_width = 0;
  int32_t bayer_height = 0;
};

struct IppReconstDisparityRegisters {
  uint32_t reconst_bypass = 0;
  uint32_t reconst_exposure_merge_config = 0;
  uint32_t reconst_pixel_order = 0;
  uint32_t reconst_disparity_config = 0;
  uint32_t reconst_disp_thresh_low = 0;
  uint32_t reconst_disp_thresh_high = 0;
  uint32_t reconst_max_slope_allowed_low = 0;
  uint32_t reconst_max_slope_allowed_high = 0;
  uint32_t reconst_slope_thresh_low = 0;
  uint32_t reconst_slope_thresh_high = 0;
  uint32_t reconst_radial = 0;
  uint32_t reconst_sensor_width = 0;
  uint32_t reconst_sensor_height = 0;
};

// The rest of the reconstruction block.
struct IppReconstRegisters {
  uint32_t reconst_factor_long = 0;
  uint32_t reconst_effective_bittage_in = 0;
  uint32_t reconst_factor_long_inv = 0;
  uint32_t reconst_factor_long_inv_shift = 0;
  uint32_t reconst_thresh_le_low = 0;
  uint32_t reconst_thresh_le_high = 0;
  uint32_t reconst_thresh_le_inv = 0;
  uint32_t reconst_thresh_le_inv_shifter = 0;
  uint32_t reconst_thresh_se_low = 0;
  uint32_t reconst_thresh_se_high = 0;
  uint32_t reconst_thresh_se_inv = 0;
  uint32_t reconst_thresh_se_inv_shifter = 0;
  uint32_t reconst_contrast_long_min_low = 0;
  uint32_t reconst_contrast_long_min_high = 0;
  uint32_t reconst_contrast_long_slope = 0;
  uint32_t reconst_contrast_long_thresh = 0;
  uint32_t reconst_prefer_large_long_sel = 0;
  uint32_t reconst_thresh_le_simple = 0;
  uint32_t reconst_thresh_se_simple = 0;
  uint32_t reconst_thresh_inv = 0;
  uint32_t reconst_thresh_inv_shifter = 0;
  uint32_t reconst_prefer_small_short_sel = 0;
  uint32_t reconst_small_short_lm_thresh_low = 0;
  uint32_t reconst_small_short_lm_thresh_high = 0;
  uint32_t reconst_small_short_lm_slope = 0;
  uint32_t reconst_small_short_lm_min_grade = 0;
  uint32_t reconst_ls_mismatch_factor_low = 0;
  uint32_t reconst_ls_mismatch_factor_high = 0;
  uint32_t reconst_ls_mismatch_min_rb_wgt_low = 0;
  uint32_t reconst_ls_mismatch_min_rb_wgt_high = 0;
  uint32_t reconst_ls_mismatch_max_rb_wgt_low = 0;
  uint32_t reconst_ls_mismatch_max_rb_wgt_high = 0;
  uint32_t reconst_ls_mismatch_thresh_low = 0;
  uint32_t reconst_ls_mismatch_thresh_high = 0;
  uint32_t reconst_ls_mismatch_limit_low = 0;
  uint32_t reconst_ls_mismatch_limit_high = 0;
  uint32_t reconst_motion_dtct_hf_power_low = 0;
  uint32_t reconst_motion_dtct_hf_power_high = 0;
  uint32_t reconst_motion_dtct_hf_thresh_low = 0;
  uint32_t reconst_motion_dtct_hf_thresh_high = 0;
  uint32_t reconst_minimal_blur_amount = 0;
  uint32_t reconst_motion_thresh = 0;
  uint32_t reconst_motion_lm_burnt_thresh = 0;
  uint32_t reconst_motion_ls_diff_thresh = 0;
  uint32_t reconst_contrast_power_save_thr_low_short = 0;
  uint32_t reconst_contrast_power_save_thr_high_short = 0;
  uint32_t reconst_contrast_power_save_sel_short = 0;
  uint32_t reconst_h_blank_cycle = 0;
  uint32_t reconst_lic_wait_cycle = 0;
  uint32_t reconst_hf_enhancement_config = 0;
  uint32_t reconst_enh_g_hf_thresh = 0;
  uint32_t reconst_enh_g_hf_power = 0;
  uint32_t reconst_enh_g_hf_limit_neg_shift = 0;
  uint32_t reconst_enh_g_hf_limit_pos_shift = 0;
  uint32_t reconst_enh_rb_hf_thresh = 0;
  uint32_t reconst_enh_rb_hf_power = 0;
  uint32_t reconst_enh_rb_hf_limit_neg_shift = 0;
  uint32_t reconst_enh_rb_hf_limit_pos_shift = 0;
  uint32_t reconst_interpolation_config = 0;
  uint32_t reconst_grad_slope = 0;
  uint32_t reconst_grad_sb_weight = 0;
  uint32_t reconst_enhance_g_limit_neg_en = 0;
  uint32_t reconst_enhance_g_limit_pos_en = 0;
  uint32_t reconst_hvsb_offset = 0;
  uint32_t reconst_hvsb_shift = 0;
  uint32_t reconst_lm_filter_size_mode = 0;
  uint32_t reconst_filter_size_contrast_thresh_low = 0;
  uint32_t reconst_filter_size_contrast_thresh_high = 0;
  uint32_t reconst_filter_size_contrast_slope = 0;
  uint32_t reconst_filter_size_contrast_min_grade = 0;
  uint32_t reconst_hvsb_shift_lm = 0;
  uint32_t reconst_omni_lm_clamp_val = 0;
  uint32_t reconst_grad_thresh_high = 0;
  uint32_t reconst_grad_thresh_low = 0;
  uint32_t reconst_grad_exp_thr_long = 0;
  uint32_t reconst_grad_exp_thr_short = 0;
  uint32_t reconst_grad_exp_sel_slope = 0;
  uint32_t reconst_dithering_short_config = 0;
  uint32_t reconst_short_lfsr_seed = 0;
  uint32_t reconst_luma_weights_vector = 0;
  uint32_t reconst_luma_weights_vector_en = 0;
  uint32_t reconst_crop_x = 0;
  uint32_t reconst_crop_y = 0;
  uint32_t reconst_binning = 0;
  uint32_t reconst_g_recon_sb_en = 0;
  uint32_t reconst_g_recon_sb_hf_pos_limit = 0;
  uint32_t reconst_g_recon_sb_hf_neg_limit = 0;
  uint32_t reconst_g_recon_sb_ti_max_limit = 0;
  uint32_t reconst_g_recon_sb_ti_min_limit = 0;
  uint32_t reconst_g_recon_hv_en = 0;
  uint32_t reconst_g_recon_hv_hf_add = 0;
  uint32_t reconst_g_recon_hv_hf_pos_limit = 0;
  uint32_t reconst_g_recon_hv_hf_neg_limit = 0;
  uint32_t reconst_g_recon_hv_ti_max_limit = 0;
  uint32_t reconst_g_recon_hv_ti_min_limit = 0;
  uint32_t reconst_g_recon_hv_prefer_ti_weight = 0;
  uint32_t reconst_g_recon_hv_use_simple_min_max = 0;
  uint32_t reconst_use_wb_gain = 0;
  uint32_t reconst_r_wb_gain = 0;
  uint32_t reconst_b_wb_gain = 0;
  uint32_t reconst_enh_hf_max_thres_en = 0;
  uint32_t reconst_enh_hf_max_neg_thres = 0;
  uint32_t reconst_enh_hf_max_pos_thres = 0;
  uint32_t reconst_enhance_g_from_rb_limit_neg_en = 0;
  uint32_t reconst_enhance_g_from_rb_limit_pos_en = 0;
  uint32_t reconst_enhance_g_from_rb_max_thres_en = 0;
  uint32_t reconst_enhance_g_from_rb_max_neg_thres = 0;
  uint32_t reconst_enhance_g_from_rb_max_pos_thres = 0;
  uint32_t reconst_contrast_min_thres = 0;
  uint32_t reconst_contrast_slope = 0;
  uint32_t reconst_contrast_shift = 0;
  uint32_t reconst_false_color_correction_g_en = 0;
  uint32_t reconst_g_over_gain = 0;
  uint32_t reconst_g_under_gain = 0;
  uint32_t reconst_g_normal_gain = 0;
  uint32_t reconst_g_negligible_hf_thres_max = 0;
  uint32_t reconst_g_negligible_hf_thres_min = 0;
  uint32_t reconst_false_color_correction_rb_en = 0;
  uint32_t reconst_rb_over_gain = 0;
  uint32_t reconst_rb_under_gain = 0;
  uint32_t reconst_rb_normal_gain = 0;
  uint32_t reconst_rb_negligible_hf_thres_max = 0;
  uint32_t reconst_rb_negligible_hf_thres_min = 0;
  uint32_t reconst_hot_pixel_lpf_en = 0;
  uint32_t reconst_hot_pixel_lpf_local_max_limit_en = 0;
  uint32_t reconst_hot_pixel_lpf_strength_hv = 0;
  uint32_t reconst_hot_pixel_lpf_strength_sb = 0;
  uint32_t reconst_hot_pixel_lpf_local_g_max_limit_en = 0;
  uint32_t reconst_inv_wb_gain_on_red_pixel = 0;
  uint32_t reconst_inv_wb_gain_on_blue_pixel = 0;
  uint32_t reconst_gen_lpf_en = 0;
  uint32_t reconst_use_g_lpf_en = 0;
  uint32_t reconst_use_rb_lpf_en = 0;
  uint32_t reconst_use_lpf_only_at_short_position = 0;
  uint32_t reconst_smooth_motion_blur_en = 0;
  uint32_t reconst_mismatch_gain = 0;
  uint32_t reconst_small_short_diff_gain = 0;
  uint32_t reconst_mismatch_max_score = 0;
  uint32_t reconst_small_short_diff_max_score = 0;
  uint32_t reconst_rb_disparity_en = 0;
  uint32_t reconst_rb_disparity_thres = 0;
  uint32_t reconst_contrast_power_save_thr_low_long = 0;
  uint32_t reconst_contrast_power_save_thr_high_long = 0;
  uint32_t reconst_contrast_power_save_sel_long = 0;
  uint32_t reconst_ignore_grad_for_omni_selection = 0;
  uint32_t reconst_dir_lm_grade_directional_sel = 0;
};

// As it lies in the engine: 65 entries, two in each line of 16 values. The first of a line has its slope at 0 and its
// threshold at 4, the second at 2 and 6.
struct GreenImbalanceLut {
  std::array<std::array<uint16_t, 16>, 48> lines{};

  friend bool operator==(const GreenImbalanceLut&, const GreenImbalanceLut&) = default;
};
static_assert(sizeof(GreenImbalanceLut) == 1536);

Status TranslateDisparity(const TuningBlock& block, const DisparityInputs& inputs, IppReconstDisparityRegisters* out);
Status GetDefaultDisparity(IppReconstDisparityRegisters* out, IppReconstRegisters* fixed);

// A tuning that is off clears the enable and leaves all else.
Status TranslateDisparity(const TuningBlock& block, const DisparityInputs& inputs, GreenImbalanceConfigValue* out,
                          GreenImbalanceLut* lut);

}  // namespace rezaz
