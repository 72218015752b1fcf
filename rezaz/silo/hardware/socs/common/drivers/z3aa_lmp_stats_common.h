// Checks and corrections that the statistics blocks apply to a requested grid before they program it.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"

namespace rezaz {

struct StatsGrid {
  int32_t grid_width = 0;  // cells
  int32_t grid_height = 0;
  int32_t cell_width = 0;  // pixels; in an AE grid with fractional bits, that fraction of a pixel
  int32_t cell_height = 0;
  int32_t start_x = 0;  // pixels
  int32_t start_y = 0;

  friend bool operator==(const StatsGrid&, const StatsGrid&) = default;
};

// Bounds are included. What lies outside is OutOfRange; an odd scaler size is InvalidArgument.
Status CheckDivisibleByPowerOfTwo(uint32_t value, int log2);
Status CheckScalerOutputSize(int32_t width, int32_t height, int32_t min_width, int32_t max_width);
Status CheckBinLog2Range(int32_t bin_log2, int32_t min, int32_t max);
Status CheckGridDimensions(const StatsGrid& grid, uint16_t min_width, uint16_t max_width, uint16_t min_height,
                           uint16_t max_height);
Status CheckStatsCellSize(int32_t value, int32_t min, int32_t max, int log2);

// Make starts and cell sizes even and bring them into range, and shrink the cells of a grid that runs past the image.
// Each correction is logged as a warning.
void AdjustAwbStatsGrid(StatsGrid& grid, int32_t image_width, int32_t image_height);
void AdjustAeStatsGrid(StatsGrid& grid, int fractional_cell_bits, int32_t image_width, int32_t image_height);

}  // namespace rezaz
