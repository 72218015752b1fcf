// How long the frames of one sensor may take, for watches that would take a long exposure for a hang. Not thread-safe.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

#include "rezaz/api/time/time.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {

// For a watch. Long limits are not stretched, so there the margin is.
inline Duration AddWatchMargin(Duration frame_duration, Duration margin) {
  const Duration limit = frame_duration + margin;
  return Stretched(limit) == limit ? frame_duration + Stretched(margin) : limit;
}

class RecentFrameDurations {
 public:
  void Add(Duration duration) { durations_[next_++ % durations_.size()] = duration; }

  // Of the frames that are programmed, that run now, and of the last one, whose settings a sensor keeps that gets no
  // others. Zero when none is known.
  Duration GetLongest() const { return *std::ranges::max_element(durations_); }

 private:
  std::array<Duration, 16> durations_ = {};  // more than are ever programmed ahead
  size_t next_ = 0;
};

}  // namespace rezaz
