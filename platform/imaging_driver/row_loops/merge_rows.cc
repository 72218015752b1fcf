#include "platform/imaging_driver/row_loops/merge_rows.h"

#include <algorithm>
#include <cstddef>

#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

constexpr int kWeightBits = 10;
constexpr int kNoiseFactorBits = 7;

WIDEST_VECTORS void MergeRun(const uint16_t* __restrict current, const uint16_t* __restrict previous, int weight,
                             int threshold, int count, uint16_t* __restrict merged) {
  for (int i = 0; i < count; ++i) {
    const int difference = current[i] - previous[i];
    const int blended = previous[i] + ((difference * weight + (1 << (kWeightBits - 1))) >> kWeightBits);
    merged[i] = difference <= threshold && -difference <= threshold ? blended : current[i];
  }
}

}  // namespace

void MergeRows(const MergePlane& plane, const MergeMaps& maps, int first_row, int end_row) {
  const int scale = plane.is_chroma ? 2 : 1, channels = scale;
  const int block = MergeMaps::kNoiseBlock / scale,
            blocks_per_motion = MergeMaps::kMotionBlock / MergeMaps::kNoiseBlock;
  const size_t stride = static_cast<size_t>(plane.width) * channels;
  uint16_t edge[2 * MergeMaps::kNoiseBlock];

  for (int y = first_row; y < end_row; ++y) {
    const uint16_t* const noise = maps.noise + static_cast<ptrdiff_t>(y / block) * maps.noise_stride;
    const uint32_t* const motion =
        maps.motion + static_cast<ptrdiff_t>(y / block / blocks_per_motion) * maps.motion_stride;
    for (int x = 0, k = 0; x < plane.width; x += block, ++k) {
      const int count = std::min(block, plane.width - x);
      const auto vector = static_cast<int32_t>(motion[k / blocks_per_motion]);
      const int from_x = x + (vector >> 20) / scale;
      const int from_y = std::clamp(y + (vector << 12 >> 20) / scale, 0, plane.height - 1);
      const uint16_t* const row = plane.previous + from_y * stride;
      const uint16_t* previous = row + from_x * channels;
      if (from_x < 0 || from_x + count > plane.width) {
        for (int i = 0; i < count * channels; ++i) {
          edge[i] = row[std::clamp(from_x + i / channels, 0, plane.width - 1) * channels + i % channels];
        }
        previous = edge;
      }
      const size_t at = y * stride + static_cast<size_t>(x) * channels;
      MergeRun(plane.current + at, previous, plane.weight, noise[k] * maps.noise_factor >> kNoiseFactorBits,
               count * channels, plane.merged + at);
    }
  }
}

}  // namespace imaging_driver
