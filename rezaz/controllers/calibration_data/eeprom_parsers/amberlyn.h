// The table of a variable aperture: the actuator's codes for each f-number.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct AmberlynDacMapLayout {
  float value = 0;
  uint32_t opening_offset = 0;
  std::optional<uint32_t> closing_offset;  // absent: the opening code serves both ways
};

struct AmberlynCalibrationLayout {
  std::vector<AmberlynDacMapLayout> dac_maps;  // at least one; each value once
  bool packed_12_bit = false;                  // a code fills the upper 12 bits of its word
};

StatusOr<AmberlynCalibration> ParseAmberlynCalibration(const AmberlynCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
