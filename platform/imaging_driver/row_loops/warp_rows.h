// Resamples a plane by a grid of displacements, as the warp engine does.
#pragma once

#include <array>
#include <cstdint>

namespace imaging_driver {

// Its vertices span a plane, the outer ones on its edges.
struct WarpGrid {
  static constexpr int kCells = 32;  // along each side
  static constexpr int kFractionBits = 16;

  // In luma pixels, row by row.
  std::array<int64_t, (kCells + 1) * (kCells + 1)> dx;
  std::array<int64_t, (kCells + 1) * (kCells + 1)> dy;
};

// In its own samples: for chroma, pairs of U and V at half the size. Rows have no gaps; the source has at least two
// rows and columns.
struct WarpPlane {
  bool is_chroma = false;
  const uint16_t* source = nullptr;
  int source_width = 0;
  int source_height = 0;
  uint16_t* target = nullptr;
  int left = 0;  // of the target within the warped source
  int top = 0;
  int width = 0;
};

// A target sample shows the source at its own place plus the displacement there: bilinear, clamped at the edges.
void WarpRows(const WarpGrid& grid, const WarpPlane& plane, int first_row, int end_row);

}  // namespace imaging_driver
