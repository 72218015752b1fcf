// The geometric block: a length and that many bytes, which its users interpret.
#pragma once

#include <cstdint>
#include <string_view>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct GeoCalibrationLayout {
  std::string_view name;  // of the module
  int32_t size_offset = 0;
  int32_t data_offset = 0;
  int32_t max_size = 0;
  int32_t min_size = 0;
};

// A length outside the layout's bounds gives a record that is not present.
StatusOr<GeoCalibration> ParseGeoCalibration(const GeoCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
