// "SharpTuning": the image pipe's sharpening and local contrast.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

struct SharpRegisters {
  uint32_t sharp_bypass = 0;
  uint32_t sharp_low_power_en = 0;
  uint32_t sharp_local_contrast_control = 0;
  uint32_t sharp_curve_params = 0;
  uint32_t sharp_pixel_order = 0;
};

struct SharpDetailRegisters {
  uint32_t sharp_local_contrast = 0;
  uint32_t sharp_sharpening_config = 0;
  uint32_t sharp_dir_multiplier = 0;
  uint32_t sharp_dirlum_detect_thresh = 0;
  uint32_t sharp_dirlum_detect_power = 0;
  uint32_t sharp_generate_gf_sharp_en = 0;
  uint32_t sharp_gfsharp_epsilon = 0;
  uint32_t sharp_gfsharp_luma_th = 0;
  uint32_t sharp_gfsharp_luma_gain = 0;
};

Status TranslateSharpB0(const TuningBlock& block, zeruzeve::BayerPattern bayer_pattern, SharpRegisters* out);
Status GetDefaultSharpB0(SharpRegisters* out, SharpDetailRegisters* detail);

}  // namespace rezaz
