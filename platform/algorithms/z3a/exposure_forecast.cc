#include "platform/algorithms/z3a/exposure_forecast.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <vector>

namespace rezaz::z3a {
namespace {

using Bins = std::span<const uint32_t>;

constexpr double kFullScale = 32768;
constexpr double kWhite = 0.8 * kFullScale;  // from there on, a part of the picture looks white

// Adds the pixels of one colour, `weight` times each, with their real brightness, so `counts` goes beyond full scale.
//
// From the bin `white` on they are washed out, and `last`, the colour that washes out last, tells how bright those are.
// Both colours' pixels are taken in the order of their brightness: as many of `last` as `color` shows tell how many
// times brighter `color` is, and the others, so many times brighter, are what it hides.
void AddPixels(Bins color, Bins last, size_t white, int weight, std::span<double> counts) {
  uint64_t shown = 0, shown_sum = 0;  // the sums are in half bins, so that they are whole
  for (size_t bin = 0; bin < white; ++bin) {
    counts[bin] += weight * color[bin];
    shown += color[bin];
    shown_sum += color[bin] * (2 * bin + 1);
  }
  std::vector<uint32_t> hidden(last.begin(), last.begin() + white);
  uint64_t hidden_count = 0, hidden_sum = 0, compared_sum = 0;
  for (size_t bin = 0; bin < white; ++bin) {
    const auto compared = static_cast<uint32_t>(std::min<uint64_t>(hidden[bin], shown));
    shown -= compared;
    compared_sum += compared * (2 * bin + 1);
    hidden[bin] -= compared;
    hidden_count += hidden[bin];
    hidden_sum += hidden[bin] * (2 * bin + 1);
  }
  const double ratio = compared_sum > 0 ? 1.0 * shown_sum / compared_sum : 0;
  // If these are too dark to be washed out, bright things have other colours than dark ones, or `color` shows nothing.
  // Then all that is known is that they are washed out, and so it is with what is too bright for `counts`.
  const bool is_known = ratio * hidden_sum >= 2.0 * white * hidden_count;
  for (size_t bin = 0; bin < white; ++bin) {
    if (hidden[bin] == 0) continue;
    const double brightness = std::max(ratio * (bin + 0.5), 1.0 * last.size());
    const bool is_counted = is_known && brightness < counts.size();
    counts[is_counted ? static_cast<size_t>(brightness) : last.size() - 1] += weight * hidden[bin];
  }
  for (size_t bin = white; bin < last.size(); ++bin) counts[bin] += weight * last[bin];
}

}  // namespace

ExposureForecast::ExposureForecast(const ParsedRgbyHistogram::Region& histogram, double washed_out)
    : bins_(std::min(histogram.red.size(), kMostBins)),
      bin_width_(kFullScale / bins_),
      washed_out_(std::clamp(washed_out, kWhite, kFullScale)) {
  const auto white = static_cast<size_t>(washed_out_ / bin_width_);
  const Bins red(histogram.red.data(), bins_), green(histogram.green.data(), bins_), blue(histogram.blue.data(), bins_);
  const Bins last = std::ranges::min(
      {red, green, blue}, {}, [&](Bins color) { return std::reduce(color.begin() + white, color.end(), uint64_t{0}); });
  std::array<double, kHeadroom * kMostBins> room = {};
  const std::span counts = std::span(room).first(kHeadroom * bins_);
  AddPixels(red, last, white, 1, counts);
  AddPixels(green, last, white, 2, counts);
  AddPixels(blue, last, white, 1, counts);
  for (size_t bin = 0; bin < counts.size(); ++bin)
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
