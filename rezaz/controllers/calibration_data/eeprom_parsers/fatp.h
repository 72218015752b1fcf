// The fields by which factory tests identify a module: serial number, type, revision and the like.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

enum class FatpPropertyType : uint32_t {
  kHexString = 0,  // "0x0a1bff"
  kInteger = 1,    // decimal, of at most 8 bytes
};

struct FatpFieldLayout {
  ByteOrder format = ByteOrder::kBigEndian;
  FatpPropertyType property_type = FatpPropertyType::kHexString;
  int32_t size = 0;
  int32_t offset = 0;
  FatpTag tag = {};
};

struct FatpBlockLayout {
  std::string_view name;  // of the module
  std::vector<FatpFieldLayout> fields;
};

// One entry for each field, whatever it holds.
StatusOr<std::vector<FatpEntry>> ParseFatpEntries(const FatpBlockLayout& layout, EepromImage image);

}  // namespace rezaz
