// What the engines that turn YUV images into others have in common: one command queue, whose batches run on the
// registers that they found. A batch that cannot be read or written never ends, as on the chip.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/command_queue.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/yuv.h"

namespace imaging_driver {

class YuvEngineModel : public DeviceModel {
 public:
  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { Reset(); }
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { queue_.Reset(); }
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 protected:
  using Frame = CommandQueue::Frame;
  static constexpr int kEngineBlock = 0;  // the one with the queue

  struct Traits {
    uint32_t bus_address = 0;  // by which register programs name the block
    Nanoseconds shortest_batch{};
  };
  YuvEngineModel(DeviceHost& host, const Traits& traits);

  // On the engine thread, without the mutex. False when an image cannot be read or written, or after a reset.
  virtual bool RunFrame(const Frame& frame, const RegisterBank& bank) = 0;

  // Null when it cannot be read, and after a reset, as its buffer may be gone.
  YuvFramePtr ReadImage(const Frame& frame, const YuvSurface& surface);

  const CommandQueue& queue() const { return queue_; }

 private:
  void Run(const Frame& frame);

  const Nanoseconds shortest_batch_;
  CommandQueue queue_;

  // Of the engine thread.
  RegisterBank batch_registers_;
  Nanoseconds earliest_end_{};
  bool batch_is_whole_ = false;
};

}  // namespace imaging_driver
