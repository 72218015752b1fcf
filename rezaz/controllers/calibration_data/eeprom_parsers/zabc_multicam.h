// The block with which several cameras match their exposures. Its values are passed on as they are.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct AecSyncEntryLayout {
  int32_t byte_field_0_offset = 0;
  int32_t byte_field_1_offset = 0;
  int32_t word_field_offset = 0;
  int32_t group_0_offset = 0;  // each of four words
  int32_t group_1_offset = 0;
};

struct AecSyncCalibrationLayout {
  std::array<int32_t, 2> header_offsets = {};  // the first is the first byte under the checksum
  std::vector<AecSyncEntryLayout> entries;
  std::optional<uint32_t> checksum_offset;
};

StatusOr<AecSyncCalibration> ParseAecSyncCalibration(const AecSyncCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
