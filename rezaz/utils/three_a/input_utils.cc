/*
 * Builds the windows on top of each other: the doubled one extends the delayed one, which shifts
 * the sliding one. The strided window and the frame rate lookup stand alone.
 */
#include "rezaz/utils/three_a/input_utils.h"

#include <algorithm>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"

namespace rezaz {

WindowParams MakeSlidingWindowParams(const ThreeAInputWindowConfig& config) {
  if (!config.sliding) return {.size = 1, .skip = config.period};
  // With a period of 3 and 9 frames the offset is -6, so the window covers frames -6 to 2.
  return {.size = config.stats_window_size, .skip = config.period, .offset = config.period - config.stats_window_size};
}

WindowParams MakeDelayedWindowParams(const ThreeAInputWindowConfig& config) {
  return MakeSlidingWindowParams(config).WithOffset(-config.delay);
}

WindowParams MakeDoubledWindowParams(const ThreeAInputWindowConfig& config) {
  WindowParams window = MakeDelayedWindowParams(config);
  window.acceptable_slack = 2 * window.skip;
  return window;
}

WindowParams MakeStridedWindowParams(const ThreeAInputWindowConfig& config) {
  // Three frames at a period of 2 are frames 0, 2 and 4, a span of 5.
  const int32_t size = (config.stats_window_size - 1) * config.period + 1;
  return {.size = size, .skip = config.period, .offset = config.period - size};
}

std::optional<std::pair<float, float>> GetFpsRangeFromMetadata(const CameraMetadata* metadata) {
  if (metadata == nullptr) return std::nullopt;
  const auto range = metadata->GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  // A missing entry comes back empty and ends here too.
  if (range.size() != 2) {
    LOG(VERBOSE) << "FPS range was not found in metadata or is invalid";
    return std::nullopt;
  }
  return std::pair<float, float>(std::min(range[0], range[1]), std::max(range[0], range[1]));
}

}  // namespace rezaz
