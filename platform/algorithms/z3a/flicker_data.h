// The spectral sensors' fast samples of the light's brightness, for exposure and flicker detection.
#pragma once

#include <cstdint>
#include <vector>

namespace rezaz {

// From the sensor's latest report.
struct FlickerInfo {
  bool saturated = false;  // in any report of this window
  bool gain_changed = false;
  bool uses_fallback_channel = false;
  uint16_t gain = 0;
  uint16_t channel_mask = 0;
  uint32_t sample_count = 0;  // of the samples that come with this record
  uint32_t min_sample = 0;
  uint32_t max_sample = 0;
  uint32_t mean_sample = 0;
  float sampling_hz = 0;
};

struct FlickerData {
  FlickerInfo rear_info;
  std::vector<uint32_t> rear_samples;  // oldest first, evenly spaced
  FlickerInfo front_info;
  std::vector<uint32_t> front_samples;
  bool has_front = false;
};

}  // namespace rezaz
