/*
 * Reads a signed length and, if it lies within the layout's bounds, copies that many bytes into
 * the record.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/geo.h"

#include <algorithm>

#include "rezaz/api/log/log.h"

namespace rezaz {

StatusOr<GeoCalibration> ParseGeoCalibration(const GeoCalibrationLayout& layout, EepromImage image) {
  EepromReader reader(image, "Geo");
  const int32_t size = reader.SignedWord(layout.size_offset);
  if (size < layout.min_size) return reader.Finish(GeoCalibration());
  if (size > layout.max_size) {
    LOG(WARNING) << layout.name << ": Failed to read data, file_size: " << size
                 << " is out of range. max_size=" << layout.max_size;
    return reader.Finish(GeoCalibration());
  }
  // With a negative min_size an erased length of -1 gets this far; the clamp then asks for no
  // bytes.
  const EepromImage bytes = reader.Bytes(layout.data_offset, std::max(size, 0));
  return reader.Finish(GeoCalibration{true, size, {bytes.begin(), bytes.end()}});
}

}  // namespace rezaz
