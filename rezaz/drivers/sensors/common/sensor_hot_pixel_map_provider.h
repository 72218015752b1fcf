// The defective pixels that the factory found, in the coordinates of a mode's output.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct HotPixelMapOptions {
  int32_t binning_factor = 1;
  Size output_size;
  std::optional<Point> crop_offset;  // in the binned array; otherwise the output is centred

  friend bool operator==(const HotPixelMapOptions&, const HotPixelMapOptions&) = default;
};

// Not thread-safe.
class SensorHotPixelMapProvider {
 public:
  // InvalidArgument when the packed coordinates are not what the record says.
  static StatusOr<SensorHotPixelMapProvider> Create(const StaticDpcCalibration& calibration);

  // Pairs of x and y, computed anew only when the options change. InvalidArgument when the output cannot be centred.
  StatusOr<std::vector<int32_t>> GetHotPixelMap(const HotPixelMapOptions& options);

 private:
  SensorHotPixelMapProvider() = default;

  Size calibrated_image_size_;
  std::vector<Point> pixels_;
  std::optional<HotPixelMapOptions> cached_options_;
  std::vector<int32_t> cached_map_;
};

}  // namespace rezaz
