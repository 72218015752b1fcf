// Scales planes of 10-bit samples: by the mean of the covered area downwards, bilinearly upwards.
#pragma once

#include <cstdint>
#include <vector>

namespace imaging_driver {

// Along one axis, which source positions make each target position. They all lie within the source.
struct ResampleTaps {
  ResampleTaps(int source_size, int target_size);

  int source_size = 0;
  int target_size = 0;
  int count = 0;                  // for each target position
  std::vector<int32_t> first;     // of the consecutive source positions
  std::vector<uint16_t> weights;  // `count` for each target position
};

// `from` is the source's first sample, `to` the target's, whose rows have no gaps. `channels` (1 or 2) are interleaved.
void ResampleRows(const uint16_t* from, int samples_per_source_row, int channels, const ResampleTaps& across,
                  const ResampleTaps& down, int first_row, int end_row, uint16_t* to);

}  // namespace imaging_driver
