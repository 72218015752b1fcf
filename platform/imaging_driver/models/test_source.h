// The device of the sensorless mode. While it is on, it feeds every CSI link whose frame starts one of its clients
// queues with frames of 4080 x 3064 pixels, 30 a second.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/scene.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

class TestSourceModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOn() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) { ++power_cycle_; }

 private:
  void StartFrames(uint64_t power_cycle, Nanoseconds due);

  uint64_t power_cycle_ ABSL_GUARDED_BY(mutex_) = 0;
  std::array<uint32_t, CsiModel::kNumLinks> frame_counts_ = {};  // of the timeline
  platform::Mutex scene_mutex_;                                  // the frames of several links may be captured at once
  std::optional<Scene> scene_ ABSL_GUARDED_BY(scene_mutex_);
};

}  // namespace imaging_driver
