// The block that aligns frames: compares the pyramids of a frame and of the one before it, and writes a map of how the
// content has moved and one of the noise. It finds one motion for the whole image, and the same noise everywhere. A
// batch that cannot be read or written never ends, as on the chip.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

class ZtnrAlignModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override { Reset(); }
  void Reset() override;
  uint32_t ReadRegister(int block, uint32_t offset) override;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override;

 private:
  void Run(const RegisterBank& batch, uint64_t resets_before);
  std::unique_lock<std::mutex> LockUnlessReset(uint64_t resets_before);  // owns nothing after a reset
  bool AlignFrame(const RegisterBank& batch, uint32_t frame, uint64_t resets_before);
  bool WriteNoiseMap(const RegisterBank& batch, uint32_t frame, uint64_t resets_before);

  // Guarded by the host's lock.
  bool busy_ = false;
  uint64_t resets_ = 0;
};

}  // namespace imaging_driver
