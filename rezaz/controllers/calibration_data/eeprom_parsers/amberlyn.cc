#include "rezaz/controllers/calibration_data/eeprom_parsers/amberlyn.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

StatusOr<AmberlynCalibration> ParseAmberlynCalibration(const AmberlynCalibrationLayout& layout, EepromImage image) {
  CHECK(!layout.dac_maps.empty()) << "Empty offsets.";
  EepromReader reader(image, "Amberlyn");
  const auto code = [&](uint32_t offset) -> uint32_t { return reader.Word(offset) >> (layout.packed_12_bit ? 4 : 0); };
  AmberlynCalibration result = {.source = AmberlynDataSource::kFactory};
  for (const auto& [amberlyn_value, opening_offset, closing_offset] : layout.dac_maps) {
    CHECK(!result.value_to_dac.contains(amberlyn_value)) << "Duplicate key: " << amberlyn_value;
    result.value_to_dac[amberlyn_value] = {code(opening_offset), code(closing_offset.value_or(opening_offset))};
  }
  return reader.Finish(std::move(result));
}

}  // namespace rezaz
