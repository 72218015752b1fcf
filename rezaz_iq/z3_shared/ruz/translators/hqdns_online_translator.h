// "HqdnsTuning": the image pipe's denoising of the raw image.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace rezaz {

struct HqdnsFrameInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  zeruzeve::SensorType sensor_type = zeruzeve::SENSOR_TYPE_BAYER;  // for the data dump only
  Size image_resolution;                                           // at least 32 x 32
  float digital_gain = 1;                                          // for the data dump only
  std::optional<WhiteBalanceGainArray> wb;                         // needed to apply the tuning
  bool apply_tuning = true;
};

struct HqdnsRegisters {
  // The standard deviation of the noise by pixel level. Two entries a register, 16 bits apart.
  struct StdLut {
    std::array<uint16_t, 8> x{};      // 13 bits
    std::array<uint16_t, 8> y{};      // 12 bits
    std::array<uint16_t, 8> slope{};  // two's complement, of which the register takes 13 bits
  };

  uint32_t hqdns_bypass = 0;
  uint32_t hqdns_low_power_en = 0;
  uint32_t hqdns_controls = 0;
  uint32_t hqdns_radial_center = 0;
  uint32_t hqdns_image_size = 0;
  uint32_t hqdns_pixel_order = 0;
  uint32_t hqdns_std_factors = 0;
  uint32_t hqdns_binning = 0;
  uint32_t hqdns_biquad_factor_a_g_low = 0;
  uint32_t hqdns_biquad_factor_a_uv_low = 0;
  uint32_t hqdns_biquad_factor_a_g_high = 0;
  uint32_t hqdns_biquad_factor_a_uv_high = 0;
  uint32_t hqdns_support_sizes = 0;
  uint32_t hqdns_radthrs_slope_thresh = 0;
  uint32_t hqdns_slope_residual = 0;
  uint32_t hqdns_slope_residual_limit = 0;
  uint32_t hqdns_radthrs_max_slope = 0;
  uint32_t hqdns_lpf_green_config = 0;
  uint32_t hqdns_lpf_color_config = 0;
  uint32_t hqdns_radthrs_thrs_green = 0;
  uint32_t hqdns_radthrs_thrs_red = 0;
  uint32_t hqdns_radthrs_thrs_blue = 0;
  uint32_t hqdns_return_noise_r = 0;
  uint32_t hqdns_return_noise_g = 0;
  uint32_t hqdns_return_noise_b = 0;
  StdLut hqdns_std_lut_g;
  StdLut hqdns_std_lut_rb;
};

struct HqdnsConfigRegisters {
  uint32_t hqdns_std_lut_shift_g = 0;
  uint32_t hqdns_std_lut_shift_rb = 0;
  uint32_t hqdns_radthrs_radial_config = 0;
  uint32_t hqdns_pattern_type = 0;
  uint32_t hqdns_min_snr_green_config = 0;
  uint32_t hqdns_min_snr_rb_config = 0;
  uint32_t hqdns_slope_residual_post = 0;
  uint32_t hqdns_slope_residual_post_limit = 0;
  uint32_t hqdns_radial = 0;
  uint32_t hqdns_biquad_factor_b_g_low = 0;
  uint32_t hqdns_biquad_factor_b_uv_low = 0;
  uint32_t hqdns_biquad_factor_b_g_high = 0;
  uint32_t hqdns_biquad_factor_b_uv_high = 0;
  uint32_t hqdns_radial_thresh_limit_g = 0;
  uint32_t hqdns_radial_thresh_limit_rb = 0;
  uint32_t hqdns_wwsharp_sum_coeff = 0;
  uint32_t hqdns_lc_sq_norm_shifter = 0;
  uint32_t hqdns_lc_limit_contrast = 0;
  uint32_t hqdns_wwsharp_filter_coeff = 0;
  uint32_t hqdns_wwsharp_filter_coeff_1 = 0;
  uint32_t hqdns_wwsharp_filter_coeff_3 = 0;
  uint32_t hqdns_wwsharp_filter_coeff_4 = 0;
  uint32_t hqdns_wwsharp_filter_coeff_5 = 0;
};

// Leaves some fields as they are: it works on top of the defaults.
Status TranslateHqdnsB0(const TuningBlock& block, const HqdnsFrameInputs& inputs, HqdnsRegisters* out);
Status GetDefaultHqdnsB0(Size image_resolution, std::optional<zeruzeve::BayerPattern> bayer_pattern,
                         HqdnsRegisters* out, HqdnsConfigRegisters* config);

}  // namespace rezaz
