// The merge block: blends an image from memory or from a link with the one before it, guided by a map of the motion and
// one of the noise, and writes the result as the denoised and as the sharpened image. A batch that cannot be read or
// written never ends, as on the chip. The sharpener passes its input on.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/command_queue.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/yuv.h"

namespace imaging_driver {

class ZtnrMergeModel : public DeviceModel {
 public:
  explicit ZtnrMergeModel(DeviceHost& host);

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { queue_.Reset(); }
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  void Run(const CommandQueue::Frame& frame);
  bool MergeFrame(const CommandQueue::Frame& frame);
  YuvFramePtr Merge(const CommandQueue::Frame& frame, const YuvFramePtr& current);

  CommandQueue queue_;
  YuvFramePool pool_;

  // Of the engine thread.
  RegisterBank batch_registers_;
  Nanoseconds earliest_end_{};
  bool batch_is_whole_ = false;
};

}  // namespace imaging_driver
