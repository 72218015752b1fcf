// When the part of a frame that its picture shows is exposed. The sensor reads its rows one after the other, and those
// outside the crop take their time as well.
#pragma once

#include <cstdint>

#include "rezaz/api/time/time.h"

namespace rezaz {

// ns of the boot clock.
struct CropExposure {
  int64_t middle = 0;  // of the first row's exposure: from here on samples of motion count
  int64_t start = 0;   // of the first row's exposure
  int64_t skew = 0;    // from the first row to the last
};

// `start_of_exposure` is that of the frame. The crop lies in the middle of `frame_rows`; without rows it has no height.
// Both count rows of the active array, of which a binned mode reads several at once.
inline CropExposure GetCropExposure(int64_t start_of_exposure, Duration exposure_time, Duration rolling_shutter_skew,
                                    int64_t crop_rows, int64_t frame_rows) {
  const int64_t frame_skew = ToInt64Nanoseconds(rolling_shutter_skew);
  const int64_t skew = frame_rows == 0 ? 0 : frame_skew * crop_rows / frame_rows;
  const int64_t start = start_of_exposure + (frame_skew - skew) / 2;
  return {.middle = start + ToInt64Nanoseconds(exposure_time) / 2, .start = start, .skew = skew};
}

}  // namespace rezaz
