// The blocks of a culma module: values for the registers of its own hardware, and the sensitivity of its stabiliser.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

// Runs of bytes for consecutive registers, by their first address.
using RegisterRuns = std::map<uint32_t, std::vector<uint8_t>>;

// Every byte of either, that of `preferred` where both have one, in runs that are as long as possible.
RegisterRuns MergeRegisterMaps(const RegisterRuns& preferred, const RegisterRuns& base);

struct CulmaRegisterBlockLayout {
  uint64_t source_offset = 0;
  uint32_t destination_offset = 0;  // each once
  uint64_t size = 0;
};

struct CulmaOisAxisLayout {
  uint64_t raw_single_zone_offset = 0;
  uint64_t single_zone_offset = 0;
  std::vector<uint64_t> zone_offsets;
};

struct CulmaCalibrationLayout {
  std::vector<CulmaRegisterBlockLayout> entries;  // without any, there are no registers at all
  std::optional<ChecksumSpec> checksum;
  CulmaOisAxisLayout ois_x;
  CulmaOisAxisLayout ois_y;
  std::optional<std::pair<uint64_t, uint64_t>> auxiliary_offsets;
  int32_t sensitivity_scale = 1;
  float step_size_scale = 1;
  float zone_value_divisor = 1;
  float pixel_size_um = 1;
  std::optional<RegisterRuns> register_overrides;  // go before the EEPROM

  // /data/vendor/camera/culma/calibration_entries.csv goes before both. Each of its lines is an address and bytes, in
  // hexadecimal. A file that repeats an address or has a value above 0xFF is logged and left out as a whole.
  bool read_device_calibration_file = false;

  uint16_t reference_code_x = 0;
  uint16_t reference_code_y = 0;
  bool overwrite_single_zone_sensitivity = false;  // derive it from the zones and the reference codes
};

StatusOr<CulmaCalibration> ParseCulmaCalibration(const CulmaCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
