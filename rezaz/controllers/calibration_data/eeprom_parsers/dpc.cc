#include "rezaz/controllers/calibration_data/eeprom_parsers/dpc.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

StatusOr<StaticDpcCalibration> ParseStaticDpcCalibration(const StaticDpcCalibrationLayout& layout, EepromImage image) {
  EepromReader reader(image, "Static DPC");
  uint32_t count = reader.Byte(layout.pixel_count_offset);
  if (count == 0xFF) {
    LOG(WARNING) << " uncalibrated static dpc data (pixel_count = 0xFF), treated as empty.";
    count = 0;
  }
  const EepromImage table = count == 0 ? EepromImage() : reader.Bytes(layout.data_offset, layout.data_size);
  return reader.Finish(StaticDpcCalibration{
      count, {table.begin(), table.end()}, layout.width, layout.height, layout.orientation, layout.per_axis_bit_size});
}

}  // namespace rezaz
