// What the focus lens did around a frame, as the actuator node tells focus and white balance.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/actuator_types.h"

namespace rezaz {

struct TargetPositionRecord {
  int64_t applied_time_ns = 0;
  float target_position = 0;
};

struct ActuatorStatistics {
  std::optional<float> lens_temperature;
  std::optional<float> target_position;                // the newest
  std::vector<TargetPositionRecord> target_positions;  // the newest, or none
  // Filled for focus algorithms that want them; nothing in this program reads these two.
  std::vector<ActuatorSample> dac_samples;  // since the frame's exposure began
  std::optional<uint32_t> driver_value;
};

}  // namespace rezaz
