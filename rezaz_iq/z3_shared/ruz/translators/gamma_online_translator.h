// "GammaTuning": the tone curve of the image, for the image pipe and for the statistics engine. A request's contrast
// curve takes the tuning's place; the block is not looked at then.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tonemap_config.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

class GammaConfigValue;

inline constexpr int kGammaPoints = 65;

// A table has 64 points, × 16384, and then the size of the step to the last point; the colour's sign word says whether
// that step falls. Two entries a register, and the step in a register of its own.
struct GammaRgbRegisters {
  uint32_t gamma_rgb_bypass = 0;
  uint32_t gamma_rgb_r_delta_sign = 0;
  uint32_t gamma_rgb_g_delta_sign = 0;
  uint32_t gamma_rgb_b_delta_sign = 0;
  std::array<uint16_t, kGammaPoints> gamma_rgb_x_pnts_tbl{};
  std::array<uint16_t, kGammaPoints> gamma_rgb_r_gamma_tbl{};
  std::array<uint16_t, kGammaPoints> gamma_rgb_g_gamma_tbl{};
  std::array<uint16_t, kGammaPoints> gamma_rgb_b_gamma_tbl{};
};

struct GammaRgbPedestalRegisters {
  uint32_t gamma_rgb_pedestal_en = 0;
  uint32_t gamma_rgb_pedestal = 0;
};

// As it lies in the engine: the green curve × 32768 at 81 inputs, which lie closer in the dark; then zeros.
struct Z3aaGammaLut {
  std::array<uint16_t, 96> entries{};

  friend bool operator==(const Z3aaGammaLut&, const Z3aaGammaLut&) = default;
};

// `applied_curve` becomes the request's curve, or 64 points of the tuned one. It may be the curve of `config`.
Status TranslateGamma(const TuningBlock& block, const TonemapConfig& config, GammaRgbRegisters* out,
                      TonemapCurveData* applied_curve);

// The power 1 / 2.2.
Status GetDefaultGamma(GammaRgbRegisters* out, GammaRgbPedestalRegisters* pedestal);

// The table of a block that is off stays as it is.
Status TranslateGamma(const TuningBlock& block, const TonemapConfig& config, GammaConfigValue* out, Z3aaGammaLut* lut);

}  // namespace rezaz
