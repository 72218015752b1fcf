// The statistics engine of the Pro chip: three Bayer and two phase-detection contexts with two shadow sets each.
//
// At each start of frame a path counts it and switches to the set that was asked for. The frame is valid if that set's
// enable was written since it was last used; an invalid one raises its start and nothing else. A valid start begins a
// batch, which has no further start and raises its interrupts at its end; only its first frame is measured.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/models/statistics_input.h"
#include "platform/imaging_driver/models/z3aa/measurement.h"

namespace imaging_driver {

class Z3aaModel : public DeviceModel, public StatisticsInput {
 public:
  static constexpr int kNumContexts = 3;
  static constexpr int kNumPdafContexts = 2;

  using DeviceModel::DeviceModel;

  FrameWork StartBayerFrame(int context) override;
  FrameWork StartPdFrame(int context) override;

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { Reset(); }
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  static constexpr int kNumPaths = kNumContexts + kNumPdafContexts;  // in the order of their sync blocks

  struct Path {
    uint32_t frame_counter = 0;
    uint32_t counter_before_switch = 0;
    int set_in_use = 0;
    int requested_set = 0;
    bool valid = false;
    std::array<bool, 2> armed = {};
    std::array<int, 2> batch_size = {1, 1};
    int frames_left = 0;          // of the batch that runs
    std::vector<int> interrupts;  // that end it
  };

  FrameWork StartFrame(int path, bool from_memory);
  FrameWork EndOfBatch(int path) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool IsConnected(int path) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool IsCurrent(uint64_t generation);
  void WriteBank(uint32_t offset, uint32_t value) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void RunFromMemory(int path);

  z3aa::TileMemory tile_memory_;  // of the engine's thread

  uint64_t generation_ ABSL_GUARDED_BY(mutex_) = 0;  // work of an earlier one does nothing
  std::array<Path, kNumPaths> paths_ ABSL_GUARDED_BY(mutex_);
  std::array<std::array<z3aa::ShadowSet, 2>, kNumContexts> sets_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver
