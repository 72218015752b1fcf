// The phase-detection processor. Each core takes frames from the CSI receiver while it is enabled, or makes one for
// each one-shot, from memory or from its stream generator. It crops or halves them and feeds the pre-processor's and
// the statistics engine's context of its number. Its own statistics are the frame's number in every byte.
//
// An enabled core whose input is memory keeps to the receiver's frames, and reads a picture in place of each.
#pragma once

#include <array>
#include <cstdint>
#include <deque>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/models/frame_passage.h"

namespace imaging_driver {

class PdpModel : public DeviceModel {
 public:
  static constexpr int kNumCores = 3;

  struct Outputs {
    LazyFrame bayer;
    LazyFrame processed;  // by the pre-processor
  };

  using DeviceModel::DeviceModel;

  // These two take no node's lock.
  bool TakesCameraFrames(int core) const;
  bool FeedsPreprocessor(int core) const;

  // For the receiver, from a job: raises the starts of the core and of the blocks behind it.
  Outputs StartFrame(int core, const LazyFrame& frame, FramePassage& passage);

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { Reset(); }
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  struct Core {
    std::deque<RegisterBank> one_shots;  // that wait, each with the registers as it found them
    bool busy = false;                   // with a one-shot
    uint32_t frames = 0;                 // one-shots since the counter's reset
  };

  void StartNextOneShot(int core) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void RunOneShot(int core);
  RawFramePtr MakeInput(const RegisterBank& registers, uint32_t number);
  RawFramePtr ReadMemory(const RegisterBank& registers, RawFrame frame);
  LazyFrame ReadInPlaceOf(const LazyFrame& camera_frame, const RegisterBank& registers, FramePassage& passage);
  void FeedStatistics(int core, const RegisterBank& registers, const LazyFrame& frame, FramePassage& passage);
  bool WasReset(uint64_t resets);

  std::array<Core, kNumCores> cores_ ABSL_GUARDED_BY(mutex_);
  uint64_t resets_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace imaging_driver
