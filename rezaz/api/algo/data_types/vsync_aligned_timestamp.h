// When a sample of the lens was taken, for the records of its stabiliser and of its focus.
#pragma once

#include <cstdint>

#include "rezaz/api/log/log.h"

namespace rezaz {

template <typename Sample>
int64_t FindVsyncAlignedTimestamp(const Sample& sample, bool prefer_vsync_aligned) {
  if (!prefer_vsync_aligned) return sample.kernel_timestamp_ns;
  if (sample.vsync_aligned_timestamp_ns) return *sample.vsync_aligned_timestamp_ns;
  LOG_EVERY_N_SEC(WARNING, 1)
      << "Attempting to retrieve nonexistent vsync aligned timestamp, returning kernel timestamp instead.";
  return sample.kernel_timestamp_ns;
}

}  // namespace rezaz
