/*
 * Copies two version bytes and a table of data_size bytes into a record, after a checksum verdict
 * that is logged but doesn't hold the data back.
 */
#include "rezaz/controllers/calibration_data/eeprom_parsers/qsc.h"

namespace rezaz {

StatusOr<QscCalibration> ParseQscCalibration(const QscCalibrationLayout& layout, EepromImage image) {
  LogChecksumVerdict(image, ChecksumSpec::UpTo(layout.tool_version_offset, layout.checksum_offset), "QSC data",
                     "QSC data");
  EepromReader reader(image, "QSC");
  const EepromImage table = reader.Bytes(layout.data_offset, layout.data_size);
  return reader.Finish(QscCalibration{reader.Byte(layout.tool_version_offset),
                                      reader.Byte(layout.config_file_version_offset),
                                      {table.begin(), table.end()}});
}

}  // namespace rezaz
