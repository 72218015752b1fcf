// "DmscTuning": the image pipe's demosaicing.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

struct DmscFrameInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  zeruzeve::SensorType sensor_type = zeruzeve::SENSOR_TYPE_BAYER;
  int32_t bayer_width = 0;
};

struct DmscRegisters {
  uint32_t dmsc_bypass = 0;
  uint32_t dmsc_low_power_en = 0;
  uint32_t dmsc_bw_input_en = 0;
  uint32_t dmsc_hpf_power = 0;
  uint32_t dmsc_dir_detect = 0;
  uint32_t dmsc_merge_dir = 0;
  uint32_t dmsc_alias_detect_norm = 0;
  uint32_t dmsc_desat_limit = 0;
  uint32_t dmsc_extract_sat = 0;
  uint32_t dmsc_green_detect = 0;
  uint32_t dmsc_extract_dir_grid = 0;
  uint32_t dmsc_extract_dir_hv_thr = 0;
  uint32_t dmsc_add_colors = 0;
  uint32_t dmsc_clean_f_gain_t_lh = 0;
  uint32_t dmsc_clean_f_gain_t_hl = 0;
  uint32_t dmsc_clean_f_gain_t_hh = 0;
  uint32_t dmsc_clean_f_gain_e_lh = 0;
  uint32_t dmsc_clean_f_gain_e_hl = 0;
  uint32_t dmsc_clean_f_gain_e_hh = 0;
  uint32_t dmsc_clean_f_thr_lh = 0;
  uint32_t dmsc_clean_f_thr_hl = 0;
  uint32_t dmsc_clean_f_thr_hh = 0;
  uint32_t dmsc_clean_f_grid_dir = 0;
  uint32_t dmsc_edge_desat_fsharp_gain = 0;
  uint32_t dmsc_edge_desat_fsharp_thres = 0;
  uint32_t dmsc_edge_desat_ozsharp_gain = 0;
  uint32_t dmsc_edge_desat_ozsharp_thres = 0;
  uint32_t dmsc_edge_desat_limit = 0;
  uint32_t dmsc_edge_desat_red_preserve_gain = 0;
  uint32_t dmsc_pixel_order = 0;
  uint32_t dmsc_image_width = 0;
};

struct DmscConfigRegisters {
  uint32_t dmsc_base_config = 0;
  uint32_t dmsc_pre_demosaicing_1 = 0;
  uint32_t dmsc_pre_demosaicing_2 = 0;
  uint32_t dmsc_pre_demosaicing_3 = 0;
  uint32_t dmsc_ignore_rb = 0;
  uint32_t dmsc_ignore_rb_1 = 0;
  uint32_t dmsc_dir_detect_hv_linear = 0;
  uint32_t dmsc_contrast_minimum = 0;
  uint32_t dmsc_extract_colors_config = 0;
  uint32_t dmsc_green_hue = 0;
  uint32_t dmsc_green_sat = 0;
  uint32_t dmsc_green_selectivity = 0;
  uint32_t dmsc_post_process_config = 0;
  uint32_t dmsc_dir_detect_selection = 0;
  uint32_t dmsc_add_colors_green = 0;
  uint32_t dmsc_false_colors = 0;
  uint32_t dmsc_sharpening_config = 0;
  uint32_t dmsc_clean_fsharp_en = 0;
  uint32_t dmsc_clean_f_post_gain = 0;
  uint32_t dmsc_clean_f_limit = 0;
  uint32_t dmsc_clean_f_limit_grid_dir = 0;
  uint32_t dmsc_near_edge_desat_en = 0;
  uint32_t dmsc_edge_desat_red_preserve_en = 0;
  uint32_t dmsc_edge_desat_red_preserve_thres = 0;
  uint32_t dmsc_edge_desat_red_preserve_limit = 0;
  uint32_t dmsc_desat_luma_gain = 0;
};

Status TranslateDmsc(const TuningBlock& block, const DmscFrameInputs& inputs, DmscRegisters* out);

// For an RGGB image that is 4032 pixels wide.
Status GetDefaultDmsc(DmscRegisters* out, DmscConfigRegisters* config);

}  // namespace rezaz
