#include "platform/algorithms/z3a/exposure_forecast.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace rezaz::z3a {
namespace {

constexpr double kFullScale = 32768;
constexpr double kWhite = 0.8 * kFullScale;  // from there on, a part of the picture looks white

}  // namespace

ExposureForecast::ExposureForecast(const ParsedRgbyHistogram::Region& histogram, double washed_out)
    : bins_(std::min(histogram.red.size(), kMostBins)),
      bin_width_(kFullScale / bins_),
      washed_out_(std::clamp(washed_out, kWhite, kFullScale)) {
  const std::vector<uint32_t>* const channels[] = {&histogram.red, &histogram.green, &histogram.green, &histogram.blue};
  const auto white = static_cast<size_t>(washed_out_ / bin_width_);
  const auto count_white = [&](const std::vector<uint32_t>* channel) {
    return std::accumulate(channel->begin() + white, channel->end(), uint64_t{0});
  };
  const std::vector<uint32_t>& last = **std::ranges::min_element(channels, {}, count_white);
  std::array<double, kHeadroom * kMostBins> counts = {};
  for (const std::vector<uint32_t>* channel : channels) {
    double shown = 0, sum = 0;
    for (size_t bin = 0; bin < white; ++bin) {
      const double count = (*channel)[bin];
      counts[bin] += count;
      shown += count;
      sum += count * (bin + 0.5);
    }
    // As many of the darkest pixels of `last` tell how much brighter this channel is, and the next ones what it hides.
    double last_sum = 0;
    size_t bin = 0;
    for (; bin < white && last[bin] <= shown; ++bin) {
      shown -= last[bin];
      last_sum += last[bin] * (bin + 0.5);
    }
    last_sum += shown * (bin + 0.5);
    const double ratio = last_sum > 0 ? std::clamp<double>(sum / last_sum, 1, kHeadroom) : 1;
    const size_t least = last_sum > 0 ? bins_ : bins_ - 1;  // where all of this channel is washed out, nothing is told
    for (; bin < white; ++bin)
      counts[std::max<size_t>(ratio * (bin + 0.5), least)] += last[bin] - std::exchange(shown, 0);
    for (; bin < bins_; ++bin) counts[bin] += last[bin];
  }
  for (size_t bin = 0; bin < kHeadroom * bins_; ++bin)
    below_[bin + 1] = {below_[bin].sum + counts[bin] * (bin + 0.5) * bin_width_, below_[bin].count + counts[bin]};
}

void ExposureForecast::AdjustTo(double mean_level) {
  shift_ = std::clamp(mean_level - Mean(1), -bin_width_ / 2, bin_width_ / 2);
  for (Pixels& pixels : below_) pixels.sum += shift_ * pixels.count;
}

double ExposureForecast::Mean(double gain, double staying) const {
  const Pixels grey = Below(kFullScale / gain);
  const double white_sum = kFullScale * (count() - grey.count);
  const double washed_out_sum = Below(kFullScale).sum - Below(washed_out_).sum;
  return (gain * grey.sum + white_sum + staying * std::max(1 - gain, 0.0) * washed_out_sum) / count();
}

double ExposureForecast::WhiteShare(double gain, double staying) const {
  const double white_from = kWhite / gain;
  const double washed_out =
      Below(std::min(white_from, kFullScale)).count - Below(std::min(white_from, washed_out_)).count;
  return 1 - (Below(white_from).count - staying * washed_out) / count();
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
  const double place = std::min(level / bin_width_, 1.0 * kHeadroom * bins_);
  const size_t bin = std::min<size_t>(place, kHeadroom * bins_ - 1);
  const double count = (place - bin) * (below_[bin + 1].count - below_[bin].count);
  const double level_of_these = std::midpoint<double>(bin, place) * bin_width_ + shift_;
  return {below_[bin].sum + count * level_of_these, below_[bin].count + count};
}

}  // namespace rezaz::z3a
