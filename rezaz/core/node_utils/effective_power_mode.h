// The power mode that a node works in, and the questions to the throttle that depend on it. A mode is announced once;
// the frames after it say kUndefined.
//
//   if (power_mode_.Update(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) return OkStatus();
//   if (power_mode_.IsBypassed(ThrottleFeature::kSegmentation, run.frame_number())) return OkStatus();
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/data_types/dpm.h"

namespace rezaz {

// A member of its node, used by one group. Not thread-safe.
class EffectivePowerMode {
 public:
  // Without a controller nothing is ever throttled. `initial` holds until a frame says otherwise.
  EffectivePowerMode(const CameraId& camera, std::shared_ptr<PowerThrottleController> throttle,
                     PowerMode initial = PowerMode::kUndefined)
      : camera_(camera), throttle_(std::move(throttle)), initial_(initial), mode_(initial) {}

  // Both give the mode that holds from now on. The frame must be a DpmFrame.
  PowerMode Update(const Frame& dpm_frame) { return Update(GetPowerModeFromFrame(dpm_frame)); }
  PowerMode Update(PowerMode announced) {
    if (announced != PowerMode::kUndefined) mode_ = announced;
    return mode_;
  }

  PowerMode mode() const { return mode_; }
  bool IsStandby() const { return mode_ == PowerMode::kStandby; }

  // For the node's stop.
  void Reset() { mode_ = initial_; }

  // The settings and the exposure may be null.
  ThrottleDecision Ask(ThrottleFeature feature, int64_t frame_number, const CameraMetadata* request_metadata = nullptr,
                       const ExposureConfig* exposure = nullptr) const {
    if (throttle_ == nullptr) return ThrottleDecision::NoThrottle();
    return throttle_->GetThrottleDecision({camera_, feature, mode_, frame_number, request_metadata, exposure});
  }
  bool IsBypassed(ThrottleFeature feature, int64_t frame_number, const CameraMetadata* request_metadata = nullptr,
                  const ExposureConfig* exposure = nullptr) const {
    return Ask(feature, frame_number, request_metadata, exposure).IsBypass();
  }

  // The mode for a block that serves only that feature: kStandby while the feature is bypassed. It is not stored.
  PowerMode GetModeFor(ThrottleFeature feature, int64_t frame_number, const CameraMetadata* request_metadata = nullptr,
                       const ExposureConfig* exposure = nullptr) const {
    return IsBypassed(feature, frame_number, request_metadata, exposure) ? PowerMode::kStandby : mode_;
  }

 private:
  const CameraId camera_;
  const std::shared_ptr<PowerThrottleController> throttle_;
  const PowerMode initial_;
  PowerMode mode_;
};

}  // namespace rezaz
