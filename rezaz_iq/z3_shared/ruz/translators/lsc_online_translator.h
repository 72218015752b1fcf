// "LscTuning": the grid of lens-shading gains, for the raw pre-processor (its block CGRAS) and for the statistics
// engine.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/camera2_api.pb.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"

namespace rezaz {

class LscConfigValue;

struct LscInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  uint16_t sensor_width = 0;
  uint16_t sensor_height = 0;
  // OFF bypasses the pre-processor's block. The statistics are always corrected.
  zeruzeve::Camera2Api::Camera2Mode shading_mode = zeruzeve::Camera2Api::CAMERA2_MODE_HIGH_QUALITY;
};

struct IppCgrasRegisters {
  uint32_t cgras_bypass_reg = 0;
  uint32_t cgras_pixel_order = 0;
  uint32_t cgras_step_x = 0;  // grid intervals a pixel, with 20 fractional bits
  uint32_t cgras_crop_start_x = 0;
  uint32_t cgras_crop_start_y = 0;
  uint32_t cgras_crop_start_real = 0;
  uint32_t cgras_biquad_factor_a = 0;
  uint32_t cgras_biquad_factor_b = 0;
  uint32_t cgras_biqaud_scal_shift_adder = 0;
  uint32_t cgras_step_y = 0;
  uint32_t cgras_gain_shifter = 0;

  // Row by row a word with gb and gr, for the first port, and one with b and r: (gain - 1) × 256 in 12 bits each. Only
  // a translation fills them.
  std::array<uint32_t, 2 * kLscGridNodes> lut;
};

struct IppCgrasDefaultRegisters {
  uint32_t cgras_config = 0;
  uint32_t cgras_binning_x = 0;
  uint32_t cgras_alfa1_r_gr = 0;
  uint32_t cgras_alfa1_gb_b = 0;
  uint32_t cgras_pedestal = 0;
};

// As it lies in the engine: 13 x 17 groups of 32 bytes, row by row. A group has 2 x 2 nodes in raster order, each with
// r, gr, gb and b: a little-endian string of 15-bit values, gain × 4096. The last row and column are doubled.
struct LscGainTable {
  std::array<uint8_t, 7168> bytes;  // only a translation fills them

  friend bool operator==(const LscGainTable&, const LscGainTable&) = default;
};

Status TranslateLsc(const TuningBlock& block, const LscInputs& inputs, IppCgrasRegisters* out);
Status GetDefaultLsc(IppCgrasDefaultRegisters* fixed);

Status TranslateLsc(const TuningBlock& block, const LscInputs& inputs, LscConfigValue* out, LscGainTable* table);

}  // namespace rezaz
