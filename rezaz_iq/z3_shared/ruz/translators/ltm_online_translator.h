// "LtmTuning" and the frame's local tone mapping, for the image pipe and, averaged to one curve, for the statistics
// engine; and "LtmDeltaYTuning" for the controller that computes that mapping.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

class GtmConfigValue;

struct LtmRegisters {
  uint32_t ltm_bypass = 0;
  uint32_t ltm_bypass_slice_affine_grid = 0;
  uint32_t ltm_bypass_sat_ctrl = 0;
  uint32_t ltm_trans_slope_frac_bit = 0;
  uint32_t ltm_trans_bias_bit_adjust = 0;
  uint32_t ltm_slcgrid_start_x_pos = 0;
  uint32_t ltm_slcgrid_start_y_pos = 0;
  uint32_t ltm_slcgrid_grid_depth = 0;
  uint32_t ltm_slcgrid_grid_width = 0;
  uint32_t ltm_slcgrid_grid_height = 0;
  uint32_t ltm_slcgrid_grid_x_scale = 0;  // cells a pixel × 65535
  uint32_t ltm_slcgrid_grid_x_scale_half = 0;
  uint32_t ltm_slcgrid_grid_y_scale = 0;
  uint32_t ltm_slcgrid_grid_y_scale_half = 0;
  std::array<uint16_t, 128> ltm_gmap_lut{};  // the guide curve × 32768; two entries a register

  // The words for the grid's access register: all slopes, then all biases. Each half has 12 rows of 16 cells, and a
  // cell ten luma bins in five words. Slopes have ltm_trans_slope_frac_bit fractional bits, biases 14.
  std::array<uint32_t, 1920> ltm_slcgrid_lut{};
};

// Tables have two entries a register, and the odd last one in a register of its own.
struct LtmToneColorRegisters {
  uint32_t ltm_lumacalc_lightness_weight = 0;
  uint32_t ltm_lumacalc_gray_weight = 0;
  uint32_t ltm_lumacalc_rgby_coeff_r = 0;
  uint32_t ltm_lumacalc_rgby_coeff_g = 0;
  uint32_t ltm_lumacalc_rgby_coeff_b = 0;
  uint32_t ltm_crecon_input_luma_thres = 0;
  uint32_t ltm_toneadj_use_output_luma = 0;
  std::array<uint16_t, 17> ltm_trans_scale_lut{};      // 10 bits each
  std::array<uint16_t, 129> ltm_toneadj_lut{};         // 15 bits
  std::array<uint16_t, 129> ltm_crecon_luma_lut{};     // 9 bits
  std::array<uint16_t, 257> ltm_crecon_satctrl_lut{};  // 15 bits
  std::array<uint16_t, 121> ltm_crecon_gain_lut{};     // 9 bits
};

// The grid is laid over `ltm_roi` of the pipe's input. It has up to 16 x 12 cells of 4 to 10 bins.
Status TranslateLtm(const TuningBlock& block, const Rect& ltm_roi, const LocalToneMappingDataV1& data,
                    LtmRegisters* out);

// A mapping that changes nothing.
Status GetDefaultLtm(LtmRegisters* out, LtmToneColorRegisters* tone_color);

// As it lies in the engine: 257 gains × 2048, at evenly spaced lumas; then zeros.
struct GtmLutValues {
  std::array<uint16_t, 272> entries{};

  friend bool operator==(const GtmLutValues&, const GtmLutValues&) = default;
};

Status TranslateLtm(const TuningBlock& block, const LocalToneMappingDataV1& data, GtmConfigValue* out,
                    GtmLutValues* lut);

struct LtmDeltaYConfig {
  enum class InputSpace : uint32_t { kGamma22 = 0, kLinear = 1 };
  enum class PostLtmCurve : uint32_t { kGamma22 = 0, kSaturation = 1, kHlg = 2, kHlgWithContrast = 3 };

  bool enable = false;
  InputSpace input_space_code = InputSpace::kGamma22;
  // The curve that the table was made for. No register takes it, and only tests read it.
  PostLtmCurve post_ltm_curve_code = PostLtmCurve::kGamma22;
  uint32_t lut_size = 0;                  // points on each of the three axes
  std::array<float, 17 * 17 * 17> lut{};  // the first lut_size ^ 3 count
};

Status TranslateLtm(const TuningBlock& block, LtmDeltaYConfig* out);

}  // namespace rezaz
