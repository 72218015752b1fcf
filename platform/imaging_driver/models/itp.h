// The image pipe: a raw image from memory is developed, cropped, scaled, and written as YUV to memory or to a link.
// Its three blocks have a command queue each, and a frame runs once all of them have started it. A batch that cannot be
// read or written never ends, as on the chip.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "platform/imaging_driver/command_queue.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/models/itp_colors.h"
#include "platform/imaging_driver/yuv.h"

namespace imaging_driver {

class ItpModel : public DeviceModel {
 public:
  explicit ItpModel(DeviceHost& host);

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  enum Block { kItp, kDns, kItsc, kQueuedBlocks };
  using Frame = CommandQueue::Frame;

  CommandQueue MakeQueue(Block block);
  bool WriteToneGrid(uint32_t offset, uint32_t value) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::optional<Frame> TakeFrameStartedByAll(Block block, const Frame& frame);
  void TakeRegisters() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Run(const Frame& frame);
  bool Develop(const Frame& frame);
  std::optional<Mosaic> ReachInput(int index, RawFramePtr& holder);

  std::array<CommandQueue, kQueuedBlocks> queues_;
  std::array<std::deque<Frame>, kQueuedBlocks> started_ ABSL_GUARDED_BY(mutex_);
  std::array<std::vector<uint32_t>, 2> tone_grids_ ABSL_GUARDED_BY(mutex_);  // sets A and B
  size_t next_tone_word_ ABSL_GUARDED_BY(mutex_) = 0;

  // Of the engine thread: what the running batch found, while the driver writes that of the next.
  std::array<RegisterBank, kQueuedBlocks> registers_;
  std::vector<uint32_t> tone_grid_;
  ItpColors colors_;
  bool batch_is_whole_ = false;
};

}  // namespace imaging_driver
