#include "rezaz/drivers/sensors/common/sensor_product.h"

#include <algorithm>

#include "rezaz/drivers/sensors/common/sensor_limits.h"

namespace rezaz {

int32_t SensorProduct::ComputeVerticalBlanking(const rezaz_api::SensorMode& mode, int32_t frame_length_lines) const {
  const rezaz_api::SensorOutput& output = mode.output;
  const int32_t images = 1 + output.second_image.has_value() + output.third_image.has_value();
  const int32_t image_lines =
      mode.binning_factor.y == 0 ? 0 : output.image.size.height * images / mode.binning_factor.y;
  return frame_length_lines - GetEmbeddedDataLines(output) - image_lines - kFrameOverheadLines;
}

int32_t SensorProduct::ComputeHorizontalBlanking(const rezaz_api::SensorMode& mode) const {
  return std::max(0, mode.line_length_pixels - mode.output.image.size.width / std::max(mode.binning_factor.x, 1));
}

}  // namespace rezaz
