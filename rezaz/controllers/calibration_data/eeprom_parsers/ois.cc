/*
 * Reads up to four groups of stabiliser sensitivities and two pairs of focal lengths into one flat
 * record. Each group passes its own checksum test before its values are read, so damage in one
 * leaves the others alone. One reader serves all the value reads, and its Finish makes the result
 * after the last of them.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/ois.h"

#include <array>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

bool IsIntact(EepromImage image, const OisSensitivityGroupLayout& group) {
  // The range hangs on the first x value, at infinity or else at macro: with x_inf_offset 4 and
  // the checksum at 12 it starts at byte 2.
  const std::optional<uint32_t> first = group.x_inf_offset ? group.x_inf_offset : group.x_macro_offset;
  // Without a checksum, or an x offset to place its range, there is nothing to test and the group
  // counts as intact.
  if (!group.checksum_offset || !first) return true;
  const StatusOr<ChecksumResult> result =
      CalculateChecksum(image, *ChecksumSpec::UpTo(*first - 2, group.checksum_offset));
  if (!result.ok()) {
    LOG(ERROR) << "Get OIS sensitivity: checksum error.";
  } else if (result->all_0xff) {
    LOG(ERROR) << "Get OIS sensitivity: all data are 0xFF.";
  } else if (!result->IsGood()) {
    LOG(ERROR) << "Get OIS sensitivity: data is corrupted. calculated sum: " << result->sum
               << ", stored sum: " << result->checksum;
  }
  // A checksum that can't be calculated also counts as damage.
  return result.ok() && result->IsGood();
}

// For x and y at infinity, then for both at macro.
std::array<uint16_t, 4> ParseOisSensitivity(EepromImage image, EepromReader& reader,
                                            const std::optional<OisSensitivityGroupLayout>& group, ByteOrder order) {
  // The caller can't tell an absent group from a damaged one: both give four zeros.
  if (!group || !IsIntact(image, *group)) return {};
  const auto read = [&](std::optional<uint32_t> offset) -> uint16_t {
    return offset ? reader.ReadEepromValue<uint16_t>(*offset, order) : 0;
  };
  return {read(group->x_inf_offset), read(group->y_inf_offset), read(group->x_macro_offset),
          read(group->y_macro_offset)};
}

}  // namespace

StatusOr<OisCodePerDegreeCalibration> ParseOisCodePerDegreeCalibration(const OisCodePerDegreeLayout& layout,
                                                                       EepromImage image) {
  EepromReader reader(image, "OIS");
  const auto group = [&](const auto& offsets) {
    return ParseOisSensitivity(image, reader, offsets, layout.byte_order);
  };
  const auto focal_lengths = [&](const auto& offsets) -> std::array<uint16_t, 2> {
    if (!offsets) return {};
    return {reader.ReadEepromValue<uint16_t>(offsets->first, layout.byte_order),
            reader.ReadEepromValue<uint16_t>(offsets->second, layout.byte_order)};
  };
  const std::array one = group(layout.cpd_1), two = group(layout.cpd_2), three = group(layout.cpd_3),
                   cal = group(layout.cpd_cal);
  const std::array efl_1 = focal_lengths(layout.efl_for_cpd_1), efl_3 = focal_lengths(layout.efl_for_cpd_3);
  // Filled by position, so the order must follow the record's fields. Of cpd_cal only the two
  // values at infinity go in.
  return reader.Finish(OisCodePerDegreeCalibration{one[0], one[1], one[2], one[3], two[0], two[1], two[2], two[3],
                                                   three[0], three[1], three[2], three[3], cal[0], cal[1], efl_1[0],
                                                   efl_1[1], efl_3[0], efl_3[1]});
}

}  // namespace rezaz
