// Contrast for autofocus that is measured in software: what focus asks for, and what it gets.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct SwfvConfig {
  bool enabled = false;
  int32_t pyramid_level = 0;  // the nearest that there is
  bool enable_denoise = true;
  int32_t kernel_size = 5;
  float noise_power_scaler = 1;
  int32_t iir_pre_pixels = 64;  // by which the filters start before the region
  std::array<float, 12> high_freq_iir_coeff{};
  std::array<float, 12> mid_freq_iir_coeff{};
  RectF focus_region{0, 0, 1, 1};  // fractions of the image

  // Only the library knows what these mean.
  bool extra_flag = false;
  std::array<float, 4> extra_values{};
};

struct SwfvData {
  struct Band {
    float horizontal = 0;
    float vertical = 0;
  };
  struct Cell {
    float luma = 0;
    std::array<Band, 2> bands{};  // high, middle
  };

  int32_t grid_width = 0;
  int32_t grid_height = 0;
  std::vector<Cell> cells;  // row by row
  uint32_t request_id = 0;
  float actuator_position = -1;  // when the frame was taken; -1: not known
  uint32_t pyramid_level = 0;
  RectF focus_region;             // fractions of the image
  int64_t start_of_exposure = 0;  // boot clock, ns; 0: not known
};

}  // namespace rezaz
