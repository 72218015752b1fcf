// Cuts a sensor's samples into one interval for each frame, so that each sample belongs to exactly one: an interval
// begins just after the one before it has ended. Not thread-safe.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

// Both ends count; ns of the boot clock.
struct SamplingInterval {
  int64_t from = 0;
  int64_t to = 0;
};

class SamplingWindow {
 public:
  // `first_start` counts only for the first interval. Internal, which changes nothing, when the interval is empty.
  StatusOr<SamplingInterval> Advance(int64_t first_start, int64_t end) {
    const int64_t start = last_end_ ? *last_end_ + 1 : first_start;
    if (start < 0 || end <= start) {
      return InternalErrorBuilder() << "Invalid sampling interval, from: " << start << " to: " << end;
    }
    last_end_ = end;
    return SamplingInterval{start, end};
  }

  // After a pause.
  void Reset() { last_end_.reset(); }

 private:
  std::optional<int64_t> last_end_;
};

}  // namespace rezaz
