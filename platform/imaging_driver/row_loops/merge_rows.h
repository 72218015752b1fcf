// Merges rows of an image with those of the image before it, as the temporal noise reduction does.
#pragma once

#include <cstdint>

namespace imaging_driver {

// One plane, in its own samples: for chroma, pairs of U and V at half the size. Rows have no gaps.
struct MergePlane {
  bool is_chroma = false;
  const uint16_t* current = nullptr;
  const uint16_t* previous = nullptr;
  uint16_t* merged = nullptr;
  int width = 0;
  int height = 0;
  int weight = 0;  // of the current sample, 1024 = 1
};

struct MergeMaps {
  static constexpr int kMotionBlock = 64;  // luma pixels along each side
  static constexpr int kNoiseBlock = 16;

  const uint32_t* motion = nullptr;  // x in bits 31 to 20, y in bits 19 to 8: where the previous image shows the block
  int motion_stride = 0;             // entries
  const uint16_t* noise = nullptr;
  int noise_stride = 0;
  int noise_factor = 0;  // 128 = 1
};

// A sample that differs from the displaced previous one by more than the noise stays as it is.
void MergeRows(const MergePlane& plane, const MergeMaps& maps, int first_row, int end_row);

}  // namespace imaging_driver
