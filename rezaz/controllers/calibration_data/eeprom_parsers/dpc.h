// The block of defective pixels, in the sensor's own encoding.
#pragma once

#include <cstdint>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct StaticDpcCalibrationLayout {
  uint32_t pixel_count_offset = 0;
  uint32_t data_offset = 0;
  int32_t data_size = 0;  // whatever the count

  // These go into the record.
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t orientation = 0;
  uint32_t per_axis_bit_size = 0;
};

// An erased count means no defects.
StatusOr<StaticDpcCalibration> ParseStaticDpcCalibration(const StaticDpcCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
