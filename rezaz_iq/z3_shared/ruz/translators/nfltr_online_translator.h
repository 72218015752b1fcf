// "NfltrTuning": the image pipe's noise filter, which works on raw samples without their white balance.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace rezaz {

struct NfltrFrameInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  WhiteBalanceGainArray wb = {1, 1, 1, 1};  // a gain that is not positive counts as 1
};

struct NfltrGainRegisters {
  uint32_t nfltr_bypass = 0;
  uint32_t nfltr_r_inv_gain = 0;
  uint32_t nfltr_g_inv_gain = 0;
  uint32_t nfltr_b_inv_gain = 0;
  uint32_t nfltr_pixel_order = 0;
};

struct NfltrConfigRegisters {
  uint32_t nfltr_config = 0;
  uint32_t nfltr_disparity_thrsh = 0;
  uint32_t nfltr_slash_fix_thrsh = 0;
  uint32_t nfltr_w_add_weight = 0;
  uint32_t nfltr_minus_noise_pro = 0;
  uint32_t nfltr_minus_noise_weight = 0;
  uint32_t nfltr_minus_noise_shift = 0;
  uint32_t nfltr_minus_noise_max = 0;
};

Status TranslateNfltr(const TuningBlock& block, const NfltrFrameInputs& inputs, NfltrGainRegisters* out);
Status GetDefaultNfltr(NfltrGainRegisters* out, NfltrConfigRegisters* config);

}  // namespace rezaz
