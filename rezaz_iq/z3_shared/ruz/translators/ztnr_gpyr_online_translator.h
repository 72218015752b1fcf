// "ZtnrTuning" for the raw pre-processor's block GP, which builds the Gaussian pyramid on which the temporal noise
// reduction aligns frames.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

inline constexpr int kZtnrGpyrGtmGainCount = 128;

struct ZtnrGpyrFrameInputs {
  Size gp_input_resolution;  // of the Bayer image; the width is a multiple of 4
  Rect pre_scaler_crop;      // in the Bayer image
  Size pre_scaler_output_size;
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  int32_t ipp_bit_depth = 0;
  std::vector<float> gtm_gains;  // kZtnrGpyrGtmGainCount gains of the global tone mapping

  // Total exposure times. If all are positive, they shape the tone curve in place of the gains.
  float input_tet = 0;
  float viewfinder_short_tet = 0;
  float viewfinder_long_tet = 0;
};

struct ZtnrGpRegisters {
  uint32_t gp_bypass = 0;
  uint32_t gp_pyramid_level = 0;
  uint32_t gp_bit_depth = 0;
  uint32_t gp_bayer_type = 0;
  uint32_t gp_luma_size = 0;
  uint32_t gp_luma_offset = 0;
  uint32_t gp_yds_enable = 0;
  uint32_t gp_yds_offset = 0;
  uint32_t gp_yds_step_x = 0;
  uint32_t gp_yds_step_y = 0;
  uint32_t gp_yds_output_size = 0;
  uint32_t gp_aliasing_size_level = 0;
  uint32_t gp_global_motion_level = 0;
  uint32_t gp_aliasing_flat_shift_threshold = 0;
  std::array<uint8_t, 128> gp_gamm_tab{};  // the tone curve; four entries a register, the first in the HIGHEST byte
};

struct ZtnrGpFixedRegisters {
  uint32_t gp_black_level = 0;
  uint32_t gp_wb_gains_r = 0;
  uint32_t gp_wb_gains_g = 0;
  uint32_t gp_wb_gains_b = 0;
  uint32_t gp_fir_coef = 0;
  uint32_t gp_fir_norm = 0;
  uint32_t gp_gaussian_coefficien = 0;
  uint32_t gp_gaussian_coefficient_shift = 0;
  uint32_t gp_global_motion_radius = 0;
  uint32_t gp_global_motion_boundary = 0;
  uint32_t gp_aliasing_frame_gain = 0;
  uint32_t gp_aliasing_flat_scale_threshold = 0;
};

Status TranslateZtnr(const TuningBlock& block, const ZtnrGpyrFrameInputs& inputs, ZtnrGpRegisters* out);
Status GetDefaultZtnr(ZtnrGpRegisters* out, ZtnrGpFixedRegisters* fixed);

}  // namespace rezaz
