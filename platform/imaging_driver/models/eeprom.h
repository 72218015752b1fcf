// A write-protected EEPROM of 8 KiB. At each power-on it takes the content of <device name>.bin in the machine's EEPROM
// directory; what that file lacks reads 0xFF, as on a blank part.
#pragma once

#include <cstdint>
#include <string>

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

class EepromModel : public DeviceModel {
 public:
  static constexpr size_t kSize = 0x2000;

  using DeviceModel::DeviceModel;

  void PowerOn() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int /*block*/, uint32_t /*offset*/, uint32_t /*value*/) override
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {}

 private:
  std::string content_;
};

}  // namespace imaging_driver
