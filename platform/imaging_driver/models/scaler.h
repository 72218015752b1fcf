// The multi-channel and the single-channel scaler: one image from memory or from a link, cropped and scaled to up to
// five or two outputs. A batch that cannot be read or written never ends, as on the chip.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/command_queue.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/yuv.h"

namespace imaging_driver {

class ScalerModel : public DeviceModel {
 public:
  explicit ScalerModel(DeviceHost& host);

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { queue_.Reset(); }
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  void Run(const CommandQueue::Frame& frame);
  bool ScaleFrame(const CommandQueue::Frame& frame);

  const bool is_multi_channel_;
  CommandQueue queue_;
  YuvFramePool pool_;

  // Of the engine thread.
  RegisterBank batch_registers_;
  bool batch_is_whole_ = false;
};

}  // namespace imaging_driver
