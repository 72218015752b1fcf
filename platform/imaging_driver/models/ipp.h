// The raw image pre-processor. Each core corrects the frames of the phase-detection processor's core of its number
// while it is enabled, and writes their pyramids. It measures no motion.
//
// What is written 0x8000 behind a register takes effect when the next batch starts. With batches of several frames,
// the events come once for each batch.
#pragma once

#include <array>
#include <cstdint>

#include "absl/container/flat_hash_map.h"
#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/models/frame_passage.h"
#include "platform/imaging_driver/models/ipp_pixels.h"

namespace imaging_driver {

class IppModel : public DeviceModel {
 public:
  static constexpr int kNumCores = 3;

  using DeviceModel::DeviceModel;

  bool IsEnabled(int core) const;  // takes no node's lock

  // For the phase-detection processor, from a job: raises the core's start, and gives the corrected frame.
  LazyFrame StartFrame(int core, const LazyFrame& input, FramePassage& passage);

  void PowerOn() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { Reset(); }
  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { Reset(); }
  void Reset() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  // What one batch is processed with.
  struct Batch {
    RegisterBank registers;
    ShadingTables shading;
  };

  struct Core {
    absl::flat_hash_map<uint32_t, uint32_t> staged;
    std::array<ShadingTables, 2> shading_sets = {};  // A and B
    std::array<uint32_t, 2> port_positions = {};
    std::shared_ptr<const Batch> batch;
    uint32_t frames_left = 0;  // of that batch
    uint64_t stops = 0;
  };

  void StartBatch(int core) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool WriteShadingPort(Core& core, uint32_t offset, uint32_t value) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  bool WasStopped(int core, uint64_t stops);

  std::array<Core, kNumCores> cores_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver
