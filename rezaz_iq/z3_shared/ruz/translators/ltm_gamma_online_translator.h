// The curves by which the image pipe weighs noise, sharpening and chroma denoising by brightness. They follow the green
// curve of "GammaTuning"; the block runs while that or "LtmTuning" is on.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

// 31 points, and then the step to the last point. Two entries a register.
using LtmGammaTable = std::array<uint16_t, 32>;

struct LtmGammaRegisters {
  uint32_t ltm_gamma_bypass = 0;
  uint32_t ltm_gamma_isp_ltm_gamma_config = 0;
  LtmGammaTable ltm_gamma_noise_gain_x_pnts_tbl{};
  LtmGammaTable ltm_gamma_noise_gain_y_pnts_tbl{};
  LtmGammaTable ltm_gamma_sharp_gain_x_pnts_tbl{};
  LtmGammaTable ltm_gamma_sharp_gain_y_pnts_tbl{};
};

struct LtmGammaStkRegisters {
  LtmGammaTable ltm_gamma_stk_gain_x_pnts_tbl{};
  LtmGammaTable ltm_gamma_stk_gain_y_pnts_tbl{};
};

Status TranslateLtmGamma(const TuningBlock& ltm_block, const TuningBlock& gamma_block, LtmGammaRegisters* out);
Status GetDefaultLtmGamma(LtmGammaRegisters* out, LtmGammaStkRegisters* stk);

}  // namespace rezaz
