// The bench's flash: one LED behind the rear modules. Its registers are in ../flash_registers.h.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

// Without power the LED is dark. So it is while it waits for a strobe, which the bench's sensors do not give.
class FlashModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  void SetMode(uint32_t mode) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  uint64_t mode_changes_ ABSL_GUARDED_BY(mutex_) = 0;  // by which the end of a pulse knows that it was overtaken
};

}  // namespace imaging_driver
