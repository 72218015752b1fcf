// Limits of the statistics engine for the code that several chip families share.
#pragma once

#include <cstdint>

namespace rezaz {

struct Z3aaLmpConstants {
  uint32_t rgb_scaler_input_multiple = 2;      // the RGB scaler takes at most so many times 1024 x 768
  uint32_t yuv_downsample_factor = 2;          // the YUV scaler's largest
  uint32_t ae_stats_fractional_cell_bits = 7;  // allowed besides 0
  uint32_t bayer_dummy_rows = 20;
  uint32_t pdaf_width_downsample_factor = 1;
  uint32_t pdaf_grid_width = 32;  // cells of the full-frame grid
  uint32_t pdaf_grid_height = 24;
  uint8_t pdaf_max_disparity_range = 12;
  uint32_t pdaf_dummy_lines = 12;
  // Nothing reads these two.
  uint32_t front_end_stats_param_0 = 0;
  uint32_t front_end_stats_param_1 = 0;
  uint32_t awb_stats_min_cell_size = 4;  // pixels
  uint32_t awb_stats_max_cell_size = 256;
};

// Of the chip that the process runs on; fatal for one that this build does not serve.
const Z3aaLmpConstants& GetZ3aaLmpConstants();

[[noreturn]] void FailUnsupportedChipRevision();

}  // namespace rezaz
