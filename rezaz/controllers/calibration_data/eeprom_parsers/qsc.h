// The block of coefficients that a quad-Bayer sensor is loaded with.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct QscCalibrationLayout {
  int32_t tool_version_offset = 0;  // the first byte under the checksum
  int32_t config_file_version_offset = 0;
  uint32_t data_offset = 0;
  int32_t data_size = 0;
  std::optional<uint32_t> checksum_offset;
};

StatusOr<QscCalibration> ParseQscCalibration(const QscCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
