// The white-balance block: the module's answer to each of the factory's light sources.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

std::string_view WhiteBalanceDataTypeToString(WhiteBalanceDataType type);  // "DeviceModule"

struct WhiteBalanceSourceLayout {
  WhiteBalanceDataType type = WhiteBalanceDataType::kDeviceModule;
  int32_t cct = 0;             // K
  int32_t r_value_offset = 0;  // the first byte under the checksum
  int32_t gr_value_offset = 0;
  int32_t gb_value_offset = 0;
  int32_t b_value_offset = 0;
  int32_t r_over_g_offset = 0;
  int32_t b_over_g_offset = 0;
  std::optional<uint32_t> checksum_offset;
};

struct WhiteBalanceCalibrationLayout {
  std::optional<uint32_t> version_offset;  // in version 0 only the module's own measurements are valid
  std::vector<WhiteBalanceSourceLayout> sources;
  float ratio_divisor = 1;
};

// One entry for each source. A reference measurement that is damaged or not valid is replaced by the module's own of
// the same colour temperature, if that is good.
StatusOr<std::vector<WhiteBalanceCalibration>> ParseWhiteBalanceCalibration(const WhiteBalanceCalibrationLayout& layout,
                                                                            EepromImage image);

struct WhiteBalanceRatioSourceLayout {
  WhiteBalanceDataType type = WhiteBalanceDataType::kDeviceModule;
  int32_t cct = 0;
  int32_t r_over_g_offset = 0;
  int32_t b_over_g_offset = 0;
  int32_t gr_over_gb_offset = 0;
};

struct WhiteBalanceRatioLayout {
  std::vector<WhiteBalanceRatioSourceLayout> sources;
  float ratio_divisor = 1;
};

// For modules that store only ratios; the channel values are made up from them.
StatusOr<std::vector<WhiteBalanceCalibration>> ParseWhiteBalanceRatioCalibration(const WhiteBalanceRatioLayout& layout,
                                                                                 EepromImage image);

}  // namespace rezaz
