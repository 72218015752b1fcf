// The block that aligns frames: compares the pyramids of a frame and of the one before it, and writes a map of how the
// content has moved and one of the noise. It finds one motion for the whole image, and the same noise everywhere. A
// batch that cannot be read or written never ends, as on the chip.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/device_model.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class ZtnrAlignModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { Reset(); }
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  void Run(const RegisterBank& batch, uint64_t resets_before);
  bool AlignFrame(const RegisterBank& batch, uint32_t frame, uint64_t resets_before);
  bool WriteNoiseMap(const RegisterBank& batch, uint32_t frame, uint64_t resets_before);

  bool busy_ ABSL_GUARDED_BY(mutex_) = false;
  uint64_t resets_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace imaging_driver
