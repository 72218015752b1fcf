/*
 * Copies two header words and a list of entries, each with two bytes, a word and two groups of
 * words, into a record, after a checksum verdict that is logged but doesn't stop the read.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/zabc_multicam.h"

#include <utility>

namespace rezaz {

StatusOr<AecSyncCalibration> ParseAecSyncCalibration(const AecSyncCalibrationLayout& layout, EepromImage image) {
  LogChecksumVerdict(image, ChecksumSpec::UpTo(layout.header_offsets[0], layout.checksum_offset), "AEC sync data",
                     "AEC sync data");
  EepromReader reader(image, "AEC sync");
  // The four words follow each other without a gap: a group at 192 takes those at 192, 194, 196
  // and 198.
  const auto group = [&](int64_t at) {
    return std::array<uint32_t, 4>{reader.Word(at), reader.Word(at + 2), reader.Word(at + 4), reader.Word(at + 6)};
  };
  AecSyncCalibration result = {{reader.Word(layout.header_offsets[0]), reader.Word(layout.header_offsets[1])}};
  for (const AecSyncEntryLayout& entry : layout.entries) {
    result.entries.push_back({reader.Byte(entry.byte_field_0_offset), reader.Byte(entry.byte_field_1_offset),
                              reader.Word(entry.word_field_offset), group(entry.group_0_offset),
                              group(entry.group_1_offset)});
  }
  return reader.Finish(std::move(result));
}

}  // namespace rezaz
