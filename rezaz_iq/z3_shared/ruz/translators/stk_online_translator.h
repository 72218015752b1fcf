// "StkTuning": the image pipe's denoising at several scales, for which it converts to luma and chroma and back.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace rezaz {

struct StkFrameInputs {
  Size sensor_resolution;
  Point sensor_crop;  // its top left corner
  Point bayer_crop;   // its top left corner

  // The Bayer downscaler's factors, in that unit.
  int32_t bds_scale_x = 4096;
  int32_t bds_scale_y = 4096;
  int32_t unit_scale_value = 4096;

  // Both are needed, by the defaults too.
  std::shared_ptr<const TuningBlock> rgb_yuv_conversion;  // "RgbYuvConversionTuning"
  std::optional<ColorMatrixArray> ccm;

  bool apply_tuning = true;
};

struct StkRegisters {
  // The six strengths of one filter, packed.
  struct Strengths {
    uint32_t norm_0 = 0;  // the first three norms
    uint32_t norm_1 = 0;  // the other three
    uint32_t shift = 0;
  };

  uint32_t stk_bypass = 0;
  uint32_t stk_prepostgamma = 0;
  std::array<uint16_t, 32> stk_wluma_y_pnts_tbl{};  // two entries a register

  // Level 2 has the lowest frequencies. Each filter has a path down and a path up.
  Strengths stk_h_level2_dn;
  Strengths stk_h_level1_dn;
  Strengths stk_h_level0_dn;
  Strengths stk_h_level2_up;
  Strengths stk_h_level1_up;
  Strengths stk_h_level0_up;
  uint32_t stk_multiscale_hcoring_l1_0 = 0;
  uint32_t stk_multiscale_hcoring_l1_1 = 0;
  uint32_t stk_multiscale_hcoring_l2_0 = 0;
  uint32_t stk_multiscale_hcoring_l2_1 = 0;
  Strengths stk_v_dn;
  Strengths stk_v_up;
  uint32_t stk_vertfilterlength_dn = 0;
  uint32_t stk_vertfilterlength_up = 0;
  uint32_t stk_output_param1 = 0;
  uint32_t stk_output_param2 = 0;
  uint32_t stk_output_param3 = 0;
  uint32_t stk_output_param4 = 0;
  uint32_t stk_output_param5 = 0;
  uint32_t stk_output_param6 = 0;
  uint32_t stk_add_uvw = 0;
  uint32_t stk_hf_y_coring_th = 0;
  uint32_t stk_radial_gain = 0;
  uint32_t stk_radial_gain_shifter = 0;
  uint32_t stk_center_circle_squared = 0;

  // 31 inputs, then their outputs. Two entries a register.
  std::array<uint16_t, 62> stk_fgammatable{};
  std::array<uint16_t, 62> stk_igammatable{};

  uint32_t stk_x_image_size = 0;
  uint32_t stk_y_image_size = 0;
  uint32_t stk_xbin = 0;
  uint32_t stk_ybin = 0;
  uint32_t stk_cropx = 0;
  uint32_t stk_cropy = 0;

  // × 256, row by row. Two entries a register; the ninth has a register of its own, which takes 11 bits.
  std::array<int16_t, 9> stk_ccm_from_rgb{};
  std::array<int16_t, 9> stk_ccm_to_rgb{};
};

struct StkConfigRegisters {
  uint32_t stk_radial_cfg = 0;
  uint32_t stk_gain_config = 0;
  uint32_t stk_filters_config = 0;
  uint32_t stk_filtersweights_param0 = 0;
  uint32_t stk_filterweights_param1 = 0;
  uint32_t stk_filterweights_param2 = 0;
  uint32_t stk_filterweights_param3 = 0;
  uint32_t stk_h_nr_en = 0;
  uint32_t stk_v_nr_en = 0;
  uint32_t stk_v_guided_eps_0 = 0;
  uint32_t stk_v_guided_eps_1 = 0;
  uint32_t stk_output_config = 0;
  uint32_t stk_add_en = 0;
  uint32_t stk_hf_u_coring_th = 0;
  uint32_t stk_hf_v_coring_th = 0;
  uint32_t stk_tuning_param1 = 0;
  uint32_t stk_tuning_param2 = 0;
  uint32_t stk_tuning_param3 = 0;
  uint32_t stk_vert_filter_length = 0;
  uint32_t stk_iir_two_coef_en = 0;

  // Two entries a register.
  std::array<uint16_t, 32> stk_wluma_x_pnts_tbl{};
  std::array<uint16_t, 32> stk_drc_gain_x_pnts_tbl{};
  std::array<uint16_t, 32> stk_drc_gain_y_pnts_tbl{};
};

Status TranslateStkB0(const StkFrameInputs& inputs, const TuningBlock& block, StkRegisters* out);
Status GetDefaultStkB0(const StkFrameInputs& inputs, StkRegisters* out, StkConfigRegisters* config);

}  // namespace rezaz
