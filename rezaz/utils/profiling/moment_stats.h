// Running statistics of a series of samples, in constant space; for the latencies and sizes in performance reports.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace rezaz {

// The moments are doubles whatever the samples are: their fourth powers fit no integer. Not thread-safe.
template <typename Sample>
class MomentStats {
 public:
  void Add(Sample sample) {
    minimum_ = std::min(minimum_, sample);
    maximum_ = std::max(maximum_, sample);

    const double n = ++count_;
    const double delta = static_cast<double>(sample) - mean_;
    const double step = delta / n;
    const double m2_increase = delta * step * (n - 1);
    mean_ += step;
    m4_ += m2_increase * step * step * (n * n - 3 * n + 3) + 6 * step * step * m2_ - 4 * step * m3_;
    m3_ += m2_increase * step * (n - 2) - 3 * step * m2_;
    m2_ += m2_increase;
  }

  int32_t count() const { return count_; }
  Sample minimum() const { return minimum_; }
  Sample maximum() const { return maximum_; }
  double mean() const { return mean_; }

  // In their population forms; 0 until two samples differ.
  double StandardDeviation() const { return m2_ > 0 ? std::sqrt(m2_ / count_) : 0; }
  double Skewness() const { return m2_ > 0 ? std::sqrt(count_) * m3_ / std::pow(m2_, 1.5) : 0; }
  double Kurtosis() const { return m2_ > 0 ? count_ * m4_ / (m2_ * m2_) : 0; }

 private:
  int32_t count_ = 0;
  Sample minimum_ = std::numeric_limits<Sample>::max();
  Sample maximum_ = std::numeric_limits<Sample>::lowest();
  double mean_ = 0;
  // Sums of the second to fourth powers of the distances from the mean.
  double m2_ = 0;
  double m3_ = 0;
  double m4_ = 0;
};

}  // namespace rezaz
