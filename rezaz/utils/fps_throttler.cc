/*
 * Accepts a frame when at least 95 % of the target period has passed since the last accepted one.
 * Dropped frames do not move that time, and the first frame passes.
 */
#include "rezaz/utils/fps_throttler.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

FpsThrottler::FpsThrottler(float target_fps) : target_fps_(target_fps) {
  CHECK(target_fps > 0.0f) << "The target FPS must be positive: " << target_fps;
  constexpr float kShareOfPeriod = 0.95f;
  // At 30 FPS this is about 31.67 ms.
  min_interval_ = Milliseconds(1000 / target_fps * kShareOfPeriod);
}

bool FpsThrottler::ShouldThrottle(int64_t boot_time_ns) {
  if (last_accepted_ns_ && Nanoseconds(boot_time_ns - *last_accepted_ns_) < min_interval_) return true;
  last_accepted_ns_ = boot_time_ns;
  return false;
}

}  // namespace rezaz
