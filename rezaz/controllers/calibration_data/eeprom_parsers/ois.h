// The block of the optical stabiliser: how many codes move the image by one degree.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

// An absent value is 0.
struct OisSensitivityGroupLayout {
  std::optional<uint32_t> x_inf_offset;
  std::optional<uint32_t> y_inf_offset;
  std::optional<uint32_t> x_macro_offset;
  std::optional<uint32_t> y_macro_offset;
  std::optional<uint32_t> checksum_offset;  // covers the bytes from two before the first x value
};

struct OisCodePerDegreeLayout {
  ByteOrder byte_order = ByteOrder::kBigEndian;
  std::optional<OisSensitivityGroupLayout> cpd_1;
  std::optional<OisSensitivityGroupLayout> cpd_2;
  std::optional<OisSensitivityGroupLayout> cpd_3;
  std::optional<OisSensitivityGroupLayout> cpd_cal;
  std::optional<std::pair<uint32_t, uint32_t>> efl_for_cpd_1;  // the focal lengths at infinity and at macro
  std::optional<std::pair<uint32_t, uint32_t>> efl_for_cpd_3;
};

// A group that is erased or damaged is logged and reads as zeros.
StatusOr<OisCodePerDegreeCalibration> ParseOisCodePerDegreeCalibration(const OisCodePerDegreeLayout& layout,
                                                                       EepromImage image);

}  // namespace rezaz
