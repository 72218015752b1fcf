/*
 * Takes a snapshot of the device's file at power-on, from which register reads are answered byte
 * by byte.
 */
#include "platform/imaging_driver/models/eeprom.h"

#include "platform/android/utils.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

void EepromModel::PowerOn() {
  const std::string& directory = host().machine().options().eeprom_dir;
  const std::string path = directory + "/" + host().description().name + ".bin";
  if (directory.empty() || !android::base::ReadFileToString(path, &content_, /*follow_symlinks=*/true))
    content_.clear();
  // A longer file is cut here, a shorter one padded.
  content_.resize(kSize, '\xFF');
}

uint32_t EepromModel::ReadRegister(int /*block*/, uint32_t offset) {
  // The cast stops bytes from 0x80 up turning negative.
  return offset < content_.size() ? static_cast<uint8_t>(content_[offset]) : 0xFF;
}

}  // namespace imaging_driver
