// The dark-shading block: the sensor's signal in the dark, as a slope and an offset mesh for each colour channel.
#pragma once

#include <cstdint>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct DarkShadingCalibrationLayout {
  uint16_t mesh_width = 0;
  uint16_t mesh_height = 0;
  uint32_t extra_word_0 = 0;  // both go into the record
  uint32_t extra_word_1 = 0;
  int32_t r_slope_offset = 0;  // the first byte under the checksum
  int32_t gr_slope_offset = 0;
  int32_t gb_slope_offset = 0;
  int32_t b_slope_offset = 0;
  int32_t r_offset_offset = 0;
  int32_t gr_offset_offset = 0;
  int32_t gb_offset_offset = 0;
  int32_t b_offset_offset = 0;
  uint32_t checksum_offset = 0;
  MirrorFlipMode mirror_flip_mode = MirrorFlipMode::kNone;
};

StatusOr<DarkShadingCalibration> ParseDarkShadingCalibration(const DarkShadingCalibrationLayout& layout,
                                                             EepromImage image);

}  // namespace rezaz
