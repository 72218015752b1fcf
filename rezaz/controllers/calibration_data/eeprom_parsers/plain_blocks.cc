/*
 * Copies values from the offsets in a layout into a record, through one reader for each block
 * whose Finish makes the result. The first parser takes as many entries as the layout lists, the
 * second a fixed four values and two magnitudes. Neither scales a value.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/plain_blocks.h"

#include <cmath>
#include <utility>

namespace rezaz {

StatusOr<EntryTableCalibration> ParseEntryTableBlock(const EntryTableLayout& layout, EepromImage image) {
  EepromReader reader(image, "Entry table");
  EntryTableCalibration result = {{reader.Word(layout.header_offsets[0]), reader.Word(layout.header_offsets[1])}};
  for (const EntryTableEntryLayout& entry : layout.entries) {
    result.entries.push_back({reader.Word(entry.word_0_offset), reader.Word(entry.word_1_offset),
                              reader.Byte(entry.byte_0_offset), reader.Word(entry.word_2_offset),
                              reader.Byte(entry.byte_1_offset)});
  }
  return reader.Finish(std::move(result));
}

StatusOr<ValueSetCalibration> ParseValueSetBlock(const ValueSetLayout& layout, EepromImage image) {
  EepromReader reader(image, "Value set");
  // The constants come from the layout, not from the image.
  ValueSetCalibration result = {.constant_a = layout.constant_a, .constant_b = layout.constant_b};
  for (int i = 0; i < 4; ++i)
    result.values[i] = reader.ReadEepromValue<uint16_t>(layout.value_offsets[i], layout.byte_order);
  for (int i = 0; i < 2; ++i) {
    // std::abs works on an int here, so -32768 becomes 32768 without overflow.
    result.magnitudes[i] = std::abs(reader.ReadEepromValue<int16_t>(layout.magnitude_offsets[i], layout.byte_order));
  }
  return reader.Finish(result);
}

}  // namespace rezaz
