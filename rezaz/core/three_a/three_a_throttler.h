// Turns what the power throttle says about a request into frame rates for the sensor and for the 3A algorithms.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "rezaz/core/data_types/three_a_requests.h"
#include "rezaz/core/node_utils/effective_power_mode.h"

namespace rezaz {

// Not thread-safe.
class ThreeAThrottler {
 public:
  using FpsRange = rezaz_api::Range<int32_t>;

  struct Options {
    std::string name;  // begins the messages
    int32_t batch_size = 1;
    bool fixed_frame_rate = false;
    bool has_power_throttle = true;  // false: 3A runs for every request
  };

  // `power_mode` must outlive it.
  ThreeAThrottler(Options options, const EffectivePowerMode& power_mode);

  // The rates of the sensor mode, in frames a second.
  void Start(float max_frame_rate, float max_3a_rate);

  // The range that takes the place of the requested one; none when that stands.
  std::optional<FpsRange> ThrottleFpsRange(const CameraMetadata& settings, int64_t frame_number) const;

  // `frame_duration` is that of the sensor's latest frame, or zero when it is not known.
  ThrottleControl Decide(const ThreeARequestHead& request, Duration frame_duration);

 private:
  void LimitRate(float fps);
  // Runs from one that 3A works on to the next, for a sensor at that rate.
  uint32_t GetSkipFactor(float sensor_fps) const;

  const Options options_;
  const EffectivePowerMode& power_mode_;
  float max_frame_rate_ = 0;
  float current_3a_max_rate_fps_ = 0;
  uint32_t frame_skip_factor_ = 1;
};

// The request's target frame rates as it gives them; none without two values.
std::optional<ThreeAThrottler::FpsRange> ReadTargetFpsRange(const CameraMetadata& settings);

}  // namespace rezaz
