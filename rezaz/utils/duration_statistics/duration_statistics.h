// Sums up durations, such as the intervals between samples, without keeping them. Not thread-safe.
#pragma once

#include <cstdint>
#include <ostream>

#include "rezaz/api/time/time.h"

namespace rezaz {

class DurationStatistics {
 public:
  void Add(Duration value);
  void Reset() { *this = {}; }

  int64_t count() const { return count_; }

  // "(count=2, min=4ms, max=6ms, mean=5ms, stddev=1ms, skew=0, kurtosis=1)". What is not defined yet is 0.
  friend std::ostream& operator<<(std::ostream& out, const DurationStatistics& statistics);

 private:
  int64_t count_ = 0;
  int64_t min_ns_ = 0;
  int64_t max_ns_ = 0;
  double mean_ns_ = 0;
  double m2_ = 0;  // sums of the powers of the deviations from the mean
  double m3_ = 0;
  double m4_ = 0;
};

}  // namespace rezaz
