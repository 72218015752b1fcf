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
  int32_t output_width = 0;
  int32_t output_height = 0;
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
  struct StaticDpcData {
    Size calibrated_image_size;
    std::vector<Point> pixels;
  };

  SensorHotPixelMapProvider() = default;

  StaticDpcData dpc_data_;
  std::optional<HotPixelMapOptions> cached_options_;
  std::vector<int32_t> cached_map_;
};

}  // namespace rezaz
