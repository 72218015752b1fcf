/*
 * Keeps count, extremes, mean and the sums of the second to fourth powers of the deviations up to
 * date with each value, so that no value has to be stored. Printing turns the sums into standard
 * deviation, skewness and kurtosis.
 */
#include "rezaz/utils/duration_statistics/duration_statistics.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace rezaz {

void DurationStatistics::Add(Duration value) {
  const int64_t ns = ToInt64Nanoseconds(value);
  // The first value replaces both zeros; otherwise the minimum of positive durations would stay 0.
  min_ns_ = count_ == 0 ? ns : std::min(min_ns_, ns);
  max_ns_ = count_ == 0 ? ns : std::max(max_ns_, ns);

  // Each sum needs the lower ones as they were.
  const double n = ++count_;
  // For 4 ms and then 6 ms, delta is 2, step 1 and term 2 * 1 * 1 = 2. The mean becomes 5 and m2_
  // 2, hence a deviation of sqrt(2 / 2) = 1 ms.
  const double delta = ns - mean_ns_;
  const double step = delta / n;
  const double term = delta * step * (n - 1);
  mean_ns_ += step;
  m4_ += term * step * step * (n * n - 3 * n + 3) + 6 * step * step * m2_ - 4 * step * m3_;
  m3_ += term * step * (n - 2) - 3 * step * m2_;
  m2_ += term;
}

std::ostream& operator<<(std::ostream& out, const DurationStatistics& s) {
  constexpr double kMillisecond = 1e6;
  const double n = s.count_;
  // With no values or only equal ones m2_ is 0, and the divisions below would give NaN.
  const bool varies = s.m2_ > 0;
  return out << fmt::format("(count={}, min={:g}ms, max={:g}ms, mean={:g}ms, stddev={:g}ms, skew={:g}, kurtosis={:g})",
                            s.count_, s.min_ns_ / kMillisecond, s.max_ns_ / kMillisecond, s.mean_ns_ / kMillisecond,
                            varies ? std::sqrt(s.m2_ / n) / kMillisecond : 0,
                            varies ? std::sqrt(n) * s.m3_ / std::pow(s.m2_, 1.5) : 0,
                            varies ? n * s.m4_ / (s.m2_ * s.m2_) : 0);
}

}  // namespace rezaz
