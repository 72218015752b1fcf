#include "platform/imaging_driver/row_loops/warp_rows.h"

#include <algorithm>
#include <cstddef>

namespace imaging_driver {
namespace {

constexpr int kCells = WarpGrid::kCells;
constexpr int kPlaceBits = 24;  // fraction of a place in the source while it is stepped along a row
constexpr int kWeightBits = 8;
constexpr int kFullWeight = 1 << kWeightBits;

using RowOfVertices = std::array<int64_t, kCells + 1>;

// Where row `y` crosses the grid's columns, with kPlaceBits, in samples of the plane.
RowOfVertices InterpolateRow(const int64_t* vertices, const WarpPlane& plane, int y) {
  const int64_t unit = int64_t{1} << (kPlaceBits - WarpGrid::kFractionBits - plane.is_chroma);
  const int rest = y * kCells % plane.source_height;
  const int64_t* const above = vertices + y * kCells / plane.source_height * (kCells + 1);
  const int64_t* const below = above + kCells + 1;
  RowOfVertices row;
  for (int k = 0; k <= kCells; ++k) row[k] = (above[k] + (below[k] - above[k]) * rest / plane.source_height) * unit;
  return row;
}

// With kWeightBits, from 0 to the last sample.
inline int Clamp(int64_t place, int samples) {
  constexpr int kDropped = kPlaceBits - kWeightBits;
  return static_cast<int>(
      std::clamp<int64_t>((place + (1 << (kDropped - 1))) >> kDropped, 0, (samples - 1) << kWeightBits));
}

template <int kChannels>
void WarpRow(const WarpGrid& grid, const WarpPlane& plane, int row) {
  const int width = plane.source_width, height = plane.source_height;
  const int y = plane.top + row;
  const RowOfVertices dx = InterpolateRow(grid.dx.data(), plane, y), dy = InterpolateRow(grid.dy.data(), plane, y);
  const size_t stride = static_cast<size_t>(width) * kChannels;
  uint16_t* out = plane.target + static_cast<size_t>(row) * plane.width * kChannels;

  const int end = plane.left + plane.width;
  for (int x = plane.left; x < end;) {
    const int cell = x * kCells / width, rest = x * kCells % width;
    const int cell_end = std::min(end, ((cell + 1) * width + kCells - 1) / kCells);
    const int64_t rise_x = dx[cell + 1] - dx[cell], rise_y = dy[cell + 1] - dy[cell];
    const int64_t step_x = (int64_t{1} << kPlaceBits) + rise_x * kCells / width, step_y = rise_y * kCells / width;
    int64_t place_x = (int64_t{x} << kPlaceBits) + dx[cell] + rise_x * rest / width;
    int64_t place_y = (int64_t{y} << kPlaceBits) + dy[cell] + rise_y * rest / width;
    for (; x < cell_end; ++x, place_x += step_x, place_y += step_y) {
      const int at_x = Clamp(place_x, width), at_y = Clamp(place_y, height);
      const int right = at_x & (kFullWeight - 1), down = at_y & (kFullWeight - 1);
      const uint16_t* upper = plane.source + (at_y >> kWeightBits) * stride + (at_x >> kWeightBits) * kChannels;
      const uint16_t* lower = upper + (down != 0 ? stride : 0);
      const int next = right != 0 ? kChannels : 0;
      for (int channel = 0; channel < kChannels; ++channel, ++upper, ++lower) {
        const int above = upper[0] * (kFullWeight - right) + upper[next] * right;
        const int below = lower[0] * (kFullWeight - right) + lower[next] * right;
        *out++ = (above * (kFullWeight - down) + below * down + kFullWeight * kFullWeight / 2) >> 2 * kWeightBits;
      }
    }
  }
}

}  // namespace

void WarpRows(const WarpGrid& grid, const WarpPlane& plane, int first_row, int end_row) {
  for (int row = first_row; row < end_row; ++row) {
    plane.is_chroma ? WarpRow<2>(grid, plane, row) : WarpRow<1>(grid, plane, row);
  }
}

}  // namespace imaging_driver
