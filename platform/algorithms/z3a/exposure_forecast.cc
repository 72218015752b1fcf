#include "platform/algorithms/z3a/exposure_forecast.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace rezaz::z3a {
namespace {

constexpr double kFullScale = 32768;
constexpr double kWhite = 0.8 * kFullScale;  // from there on, a part of the picture looks white

}  // namespace

ExposureForecast::ExposureForecast(const ParsedRgbyHistogram::Region& histogram, double washed_out)
    : bins_(std::min(histogram.red.size(), kMostBins)),
      bin_width_(kFullScale / bins_),
      washed_out_(std::max(washed_out, kWhite)) {
  for (size_t bin = 0; bin < bins_; ++bin) {
    const double count = 1.0 * histogram.red[bin] + 2.0 * histogram.green[bin] + histogram.blue[bin];
    below_[bin + 1] = {below_[bin].sum + count * (bin + 0.5) * bin_width_, below_[bin].count + count};
  }
}

void ExposureForecast::AdjustTo(double mean_level) {
  shift_ = std::clamp(mean_level - below_[bins_].sum / count(), -bin_width_ / 2, bin_width_ / 2);
  for (Pixels& pixels : below_) pixels.sum += shift_ * pixels.count;
}

double ExposureForecast::Mean(double gain, double staying) const {
  const Pixels& all = below_[bins_];
  const Pixels grey = Below(std::min(kFullScale / gain, kFullScale));
  const double white_sum = kFullScale * (all.count - grey.count);
  const double staying_sum = staying * std::max(1 - gain, 0.0) * (all.sum - Below(washed_out_).sum);
  return (gain * grey.sum + white_sum + staying_sum) / all.count;
}

double ExposureForecast::WhiteShare(double gain, double staying) const {
  const double white_from = kWhite / gain;
  const double grey = std::lerp(Below(white_from).count, Below(std::min(white_from, washed_out_)).count, staying);
  return 1 - grey / below_[bins_].count;
}

double ExposureForecast::Difference(double gain, const ExposureForecast& other) const {
  constexpr int kLevels = 64;
  double sum = 0;
  for (int i = 1; i < kLevels; ++i) {
    const double level = kFullScale * i / kLevels;
    sum += std::abs(Below(level / gain).count / count() - other.Below(level).count / other.count());
  }
  return sum * kFullScale / kLevels;
}

// Those of a bin are spread evenly over it.
ExposureForecast::Pixels ExposureForecast::Below(double level) const {
  const double place = std::min(level / bin_width_, 1.0 * bins_);
  const size_t bin = std::min<size_t>(place, bins_ - 1);
  const double count = (place - bin) * (below_[bin + 1].count - below_[bin].count);
  const double level_of_these = std::midpoint<double>(bin, place) * bin_width_ + shift_;
  return {below_[bin].sum + count * level_of_these, below_[bin].count + count};
}

}  // namespace rezaz::z3a
