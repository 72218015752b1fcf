// Drops frames that come faster than a rate, for nodes whose work need not keep up with the sensor. One thread.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/time/time.h"

namespace rezaz {

class FpsThrottler {
 public:
  // Fatal unless above 0.
  explicit FpsThrottler(float target_fps);

  float target_fps() const { return target_fps_; }

  // True: drop this frame. One that is up to 5 % early passes, so that jitter does not halve the rate.
  bool ShouldThrottle(int64_t boot_time_ns = GetCurrentBootTimeNanos());

 private:
  float target_fps_;
  Duration min_interval_;
  std::optional<int64_t> last_accepted_ns_;
};

}  // namespace rezaz
