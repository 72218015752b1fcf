// The power mode of a node that measures motion: standby also while the throttle keeps that off.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/core/node_utils/effective_power_mode.h"

namespace rezaz {

// A member of its node, used by one group.
class AlignmentPowerMode {
 public:
  AlignmentPowerMode(const CameraId& camera, std::shared_ptr<PowerThrottleController> throttle, std::string node_name)
      : announced_(camera, std::move(throttle)), node_name_(std::move(node_name)) {}

  // Gives the mode before. The frame must be a DpmFrame.
  PowerMode Update(const Frame& dpm_frame) {
    const int64_t frame_number = dpm_frame.GetAbsoluteFrameNumber();
    PowerMode mode = announced_.Update(dpm_frame);
    if (mode != PowerMode::kStandby) mode = announced_.GetModeFor(ThrottleFeature::kTnrStats, frame_number);
    const PowerMode previous = std::exchange(mode_, mode);
    if (previous != mode) {
      LOG(INFO) << node_name_ << " power mode changed from " << PowerModeToString(previous) << " to "
                << PowerModeToString(mode) << " at frame " << frame_number;
    }
    return previous;
  }

  PowerMode mode() const { return mode_; }

  // For the node's stop.
  void Reset() {
    announced_.Reset();
    mode_ = PowerMode::kUndefined;
  }

 private:
  EffectivePowerMode announced_;
  const std::string node_name_;
  PowerMode mode_ = PowerMode::kUndefined;
};

}  // namespace rezaz
