// One channel of a write DMA of the CSI receiver. Not thread-safe.
//
// A control word with its enable bit arms one batch, which begins with the next frame at which a batch may begin. One
// without disarms a batch that has not begun, and lets a running one finish.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

// Where and how one frame is stored.
struct DmaTarget {
  // These two from a job of the receiver's engine thread. `bits` are those of the frame's pixels.
  void Store(DeviceHost& host, const RawFramePtr& frame, int bits) const;
  void Fill(DeviceHost& host, int rows, uint8_t value) const;  // 0 rows: to the end of the buffer

  uint64_t address = 0;
  uint32_t format = 0;
  int width = 0;
  size_t stride = 0;
  bool compressed = false;
};

class CsiWriteDma {
 public:
  struct Frame {
    uint64_t batch = 0;  // tells it from all others of the channel
    bool is_first = false;
    bool is_last = false;
    std::optional<DmaTarget> target;  // none: it is skipped
  };

  // Of the channel's registers in the DMA block.
  static constexpr uint32_t kControl = 0x00;
  static constexpr uint32_t kActiveControl = 0x90;
  static constexpr uint32_t kFroFrame = 0xB8;

  CsiWriteDma(uint32_t instance_base, int channel) : instance_base_(instance_base), channel_(channel) {}

  void WriteControl(uint32_t value) { armed_ = (value & 1) != 0; }
  uint32_t ReadActiveControl() const { return batch_ ? batch_->control : 0; }
  uint32_t ReadFroFrame() const { return batch_ ? batch_->frames_begun : 0; }

  // Its input's frame `number` starts. Nothing while no batch runs.
  std::optional<Frame> StartFrame(const RegisterBank& bank, uint32_t number, std::optional<int> link);
  bool IsRunning(uint64_t batch) const { return batch_ && batches_ == batch; }
  void EndBatch() { batch_.reset(); }

  void Reset();
  void ResetIfFedBy(int link);

 private:
  static constexpr uint32_t kMaxFrames = 16;

  struct Batch {
    uint32_t control = 0;
    uint32_t size = 1;
    uint32_t frames_begun = 0;
    std::optional<int> link;
    std::array<std::optional<DmaTarget>, kMaxFrames> targets;
  };

  Batch ReadBatch(const RegisterBank& bank) const;

  const uint32_t instance_base_;
  const int channel_;
  bool armed_ = false;
  uint64_t batches_ = 0;
  std::optional<Batch> batch_;
};

}  // namespace imaging_driver
