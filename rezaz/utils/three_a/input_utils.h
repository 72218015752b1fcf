// The windows through which 3A nodes receive statistics: one run per statistics period, optionally some periods late
// and optionally over several frames.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/fabric/ports/window_params.h"

namespace rezaz {

struct ThreeAInputWindowConfig {
  int32_t period = 1;    // frames from one run to the next
  int32_t delay = 0;     // periods
  bool sliding = false;  // the window holds `stats_window_size` frames instead of one
  int32_t stats_window_size = 1;
};

// A sliding window ends with the last frame of the period. The delay is not applied.
WindowParams MakeSlidingWindowParams(const ThreeAInputWindowConfig& config);
// The same, `delay` periods back; fatal for a delay below 1.
WindowParams MakeDelayedWindowParams(const ThreeAInputWindowConfig& config);
// A delayed window that may lie up to two periods further back rather than wait.
WindowParams MakeDoubledWindowParams(const ThreeAInputWindowConfig& config);
// Spans `stats_window_size` frames that are one period apart.
WindowParams MakeStridedWindowParams(const ThreeAInputWindowConfig& config);

// The request's target frame rates, the lower first; none when it names no valid range or is null.
std::optional<std::pair<float, float>> GetFpsRangeFromMetadata(const CameraMetadata* metadata);

}  // namespace rezaz
