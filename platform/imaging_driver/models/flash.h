// The bench's flash: one LED behind the rear modules. Its registers are in ../flash_registers.h.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

// Without power the LED is dark. So it is while it waits for a strobe, which the bench's sensors do not give.
class FlashModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override;

 private:
  void SetMode(uint32_t mode);

  uint64_t mode_changes_ = 0;  // by which the end of a pulse knows that it was overtaken
};

}  // namespace imaging_driver
