// "ZtnrSharpenerTuning": the sharpener at the end of the merge block. Its registers have the prefix "zsharp_".
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

inline constexpr int kZtnrSharpenerGtmGainCount = 257;

struct ZsharpTuningParams {
  using Lut = std::array<uint32_t, 3>;  // packed: nine points

  uint32_t bypass = 0;
  uint8_t low_power = 0;  // for the driver, which makes the register zsharp_config of them
  uint8_t ink_mode = 0;
  uint32_t soft_clip_conf = 0;
  std::array<uint32_t, 5> eval_curve_lut_spec{};  // packed: three curves of five points
  Lut noise_model_lut_lv1y{};
  Lut noise_model_lut_lv2y{};
  Lut noise_model_lut_lv3y{};
  uint32_t noise_model_luma_strength = 0;
  Lut radial_gain_lut_lv1{};
  Lut radial_gain_lut_lv2{};
  Lut radial_gain_lut_lv3{};
  Lut noise_model_radial_gain_lut_lv1{};
  Lut noise_model_radial_gain_lut_lv2{};
  Lut noise_model_radial_gain_lut_lv3{};
};

struct ZsharpFixedTuningParams {
  uint32_t eval_curve = 0;
  uint32_t color_boost_conf = 0;
  uint32_t color_boost_gain = 0;
  uint32_t color_adaptive_enable = 0;
  uint32_t color_adaptive_1_conf_theta = 0;
  uint32_t color_adaptive_1_theta = 0;
  uint32_t color_adaptive_1_radius = 0;
  uint32_t color_adaptive_2_conf_theta = 0;
  uint32_t color_adaptive_2_theta = 0;
  uint32_t color_adaptive_2_radius = 0;
  uint32_t color_adaptive_3_conf_theta = 0;
  uint32_t color_adaptive_3_theta = 0;
  uint32_t color_adaptive_3_radius = 0;
  uint32_t radial_center = 0;
  uint32_t strip_processing = 0;
  std::array<uint32_t, 3> luma_gain_lut{};
};

// `gtm_gain_lut` has the gains of the global tone mapping at the inputs i / 256; the noise model is adapted to them.
// The driver keeps the record from frame to frame and uses it after a failure too, so a failure leaves it as it is.
Status TranslateZtnrSharpener(const TuningBlock& block, std::span<const float> gtm_gain_lut, ZsharpTuningParams* out);
Status GetDefaultZtnrSharpener(ZsharpTuningParams* out, ZsharpFixedTuningParams* fixed);

}  // namespace rezaz
