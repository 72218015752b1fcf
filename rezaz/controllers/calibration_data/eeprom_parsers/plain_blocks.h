// Two blocks without a checksum whose values are passed on as they are.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct EntryTableEntryLayout {
  int32_t word_0_offset = 0;
  int32_t word_1_offset = 0;
  int32_t byte_0_offset = 0;
  int32_t word_2_offset = 0;
  int32_t byte_1_offset = 0;
};

struct EntryTableLayout {
  std::array<int32_t, 2> header_offsets = {};
  std::vector<EntryTableEntryLayout> entries;
};

StatusOr<EntryTableCalibration> ParseEntryTableBlock(const EntryTableLayout& layout, EepromImage image);

struct ValueSetLayout {
  ByteOrder byte_order = ByteOrder::kBigEndian;
  std::array<int32_t, 4> value_offsets = {};
  std::array<int32_t, 2> magnitude_offsets = {};  // of signed words, whose sign is dropped
  std::array<uint32_t, 2> constant_a = {};        // both go into the record
  uint32_t constant_b = 0;
};

StatusOr<ValueSetCalibration> ParseValueSetBlock(const ValueSetLayout& layout, EepromImage image);

}  // namespace rezaz
