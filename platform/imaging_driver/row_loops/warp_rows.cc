#include "platform/imaging_driver/row_loops/warp_rows.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <type_traits>

#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

constexpr int kCells = WarpGrid::kCells;
constexpr int kPlaceBits = 24;  // fraction of a place in the source while it is stepped along a row
constexpr int kWeightBits = 8;
constexpr int kFullWeight = 1 << kWeightBits;
constexpr int kRun = 256;  // samples that are worked on together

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

// Where the samples of a run lie in the source along one axis: between a sample and the next.
struct Places {
  std::array<int32_t, kRun> sample;
  std::array<int32_t, kRun> way;  // to the next one, with kWeightBits
};

WIDEST_VECTORS void StepPlaces(int64_t place, int64_t step, int samples, int count, Places& places) {
  constexpr int kDropped = kPlaceBits - kWeightBits;
  constexpr int64_t kRest = (1 << kDropped) - 1;
  place += 1 << (kDropped - 1);
  // In two parts, so that 32 bits are enough. What lies further away than any frame is long may wrap.
  const auto whole = static_cast<uint32_t>(place >> kDropped), whole_step = static_cast<uint32_t>(step >> kDropped);
  const auto rest = static_cast<uint32_t>(place & kRest), rest_step = static_cast<uint32_t>(step & kRest);
  for (int i = 0; i < count; ++i) {
    const auto stepped = static_cast<int32_t>(whole + i * whole_step + ((rest + i * rest_step) >> kDropped));
    const int32_t clamped = std::clamp(stepped, 0, (samples - 1) << kWeightBits);
    places.sample[i] = std::min(clamped >> kWeightBits, samples - 2);  // the last one has none after it
    places.way[i] = clamped - (places.sample[i] << kWeightBits);
  }
}

// Of a sample and the next in its row: Y Y, or U V U V.
template <int kChannels>
using Neighbours = std::conditional_t<kChannels == 1, uint32_t, uint64_t>;

// The first of its channels.
template <typename Pair>
inline uint32_t Blend(Pair upper, Pair lower, uint32_t right, uint32_t down) {
  constexpr int kNext = 4 * sizeof(Pair);
  const auto across = [right](Pair pair) {
    return (pair & 0xFFFF) * (kFullWeight - right) + (pair >> kNext & 0xFFFF) * right;
  };
  return (across(upper) * (kFullWeight - down) + across(lower) * down + kFullWeight * kFullWeight / 2) >>
         2 * kWeightBits;
}

WIDEST_VECTORS void BlendRun(const uint32_t* __restrict upper, const uint32_t* __restrict lower, const Places& x,
                             const Places& y, int count, uint16_t* __restrict to) {
  for (int i = 0; i < count; ++i) to[i] = Blend(upper[i], lower[i], x.way[i], y.way[i]);
}

WIDEST_VECTORS void BlendRun(const uint64_t* __restrict upper, const uint64_t* __restrict lower, const Places& x,
                             const Places& y, int count, uint16_t* __restrict to) {
  for (int i = 0; i < count; ++i) {
    to[2 * i] = Blend(upper[i], lower[i], x.way[i], y.way[i]);
    to[2 * i + 1] = Blend(upper[i] >> 16, lower[i] >> 16, x.way[i], y.way[i]);
  }
}

template <int kChannels>
void WarpRow(const WarpGrid& grid, const WarpPlane& plane, int row) {
  const int width = plane.source_width;
  const size_t stride = static_cast<size_t>(width) * kChannels;
  const int y = plane.top + row;
  const RowOfVertices dx = InterpolateRow(grid.dx.data(), plane, y), dy = InterpolateRow(grid.dy.data(), plane, y);
  uint16_t* out = plane.target + static_cast<size_t>(row) * plane.width * kChannels;
  Places at_x, at_y;
  std::array<Neighbours<kChannels>, kRun> upper, lower;

  const int end = plane.left + plane.width;
  for (int x = plane.left, count = 0; x < end; x += count, out += count * kChannels) {
    const int cell = x * kCells / width, rest = x * kCells % width;
    count = std::min({end, ((cell + 1) * width + kCells - 1) / kCells, x + kRun}) - x;
    const int64_t rise_x = dx[cell + 1] - dx[cell], rise_y = dy[cell + 1] - dy[cell];
    StepPlaces((int64_t{x} << kPlaceBits) + dx[cell] + rise_x * rest / width,
               (int64_t{1} << kPlaceBits) + rise_x * kCells / width, width, count, at_x);
    StepPlaces((int64_t{y} << kPlaceBits) + dy[cell] + rise_y * rest / width, rise_y * kCells / width,
               plane.source_height, count, at_y);
    for (int i = 0; i < count; ++i) {
      const uint16_t* const source = plane.source + at_y.sample[i] * stride + at_x.sample[i] * kChannels;
      std::memcpy(&upper[i], source, sizeof(upper[i]));
      std::memcpy(&lower[i], source + stride, sizeof(lower[i]));
    }
    BlendRun(upper.data(), lower.data(), at_x, at_y, count, out);
  }
}

}  // namespace

void WarpRows(const WarpGrid& grid, const WarpPlane& plane, int first_row, int end_row) {
  for (int row = first_row; row < end_row; ++row) {
    plane.is_chroma ? WarpRow<2>(grid, plane, row) : WarpRow<1>(grid, plane, row);
  }
}

}  // namespace imaging_driver
