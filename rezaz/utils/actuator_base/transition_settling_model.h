// How long a part with a few discrete positions takes to come to rest after a move, in either direction.
#pragma once

#include <algorithm>
#include <map>
#include <utility>

#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class TransitionSettlingModel {
 public:
  Status AddTransition(float from, float to, Duration settling_time) {
    const bool added = durations_.emplace(std::minmax(from, to), settling_time).second;
    return added ? OkStatus() : InvalidArgumentError("Duplicate transition found.");
  }

  // The values are compared exactly.
  StatusOr<Duration> GetSettlingDuration(float from, float to) const {
    if (from == to) return ZeroDuration();
    const auto found = durations_.find(std::minmax(from, to));
    if (found == durations_.end()) return InvalidArgumentError("No entry found for transition.");
    return found->second;
  }

 private:
  std::map<std::pair<float, float>, Duration> durations_;  // the smaller value first
};

}  // namespace rezaz
