#include "rezaz/controllers/simple_3a/ae_stats_analyzers.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

struct GridTotals {
  int64_t sum = 0;
  int64_t rggb_count = 0;
  int64_t saturation_count = 0;
  int64_t dark_count = 0;

  int64_t total_count() const { return rggb_count + saturation_count + dark_count; }
};

uint32_t RegionCount(const ParsedSpatialStats& stats) {
  return std::min<uint32_t>(stats.valid_region_count, kMaxRegions);
}

GridTotals AddUp(const ParsedGridStats& grid, uint32_t begin, uint32_t end) {
  GridTotals totals;
  for (uint32_t i = begin; i < end; ++i) {
    totals.sum += int64_t{grid.red_sum[i]} + grid.gr_sum[i] + grid.gb_sum[i] + grid.blue_sum[i];
    totals.rggb_count += grid.red_counts[i] + grid.gr_counts[i] + grid.gb_counts[i] + grid.blue_counts[i];
    totals.saturation_count += grid.red_saturation_counts[i] + grid.gr_saturation_counts[i] +
                               grid.gb_saturation_counts[i] + grid.blue_saturation_counts[i];
    totals.dark_count +=
        grid.red_dark_counts[i] + grid.gr_dark_counts[i] + grid.gb_dark_counts[i] + grid.blue_dark_counts[i];
  }
  return totals;
}

double DeltaTowardMean(const GridTotals& totals, uint32_t target_mean, double max_saturated_fraction, double max_delta,
                       bool enable_logs) {
  const double total = static_cast<double>(totals.total_count());
  const double saturated = static_cast<double>(totals.saturation_count) / total;
  const double saturation_delta = saturated > max_saturated_fraction
                                      ? -max_delta * (saturated - max_saturated_fraction) / (1 - max_saturated_fraction)
                                      : 0;
  const double dark_delta =
      saturated < max_saturated_fraction ? max_delta * static_cast<double>(totals.dark_count) / total : 0;

  double mean_delta = 0;
  if (totals.rggb_count > 0) {
    const double actual_mean = static_cast<double>(totals.sum) / static_cast<double>(totals.rggb_count);
    if (enable_logs) LOG(INFO) << "; actual_mean = " << actual_mean;
    if (actual_mean <= 0) return max_delta;
    mean_delta = std::log2(target_mean / actual_mean);
  }

  const double delta = mean_delta + (saturation_delta + dark_delta);
  if (enable_logs) {
    LOG(INFO) << "saturation_metric_delta = " << saturation_delta << "; dark_metric_delta = " << dark_delta
              << "; mean_metric_delta = " << mean_delta << "; delta_stops = " << delta;
  }
  return std::clamp(delta, -max_delta, max_delta);
}

// Pairs off the pixels from both ends until the two meet.
size_t MedianBin(std::span<const uint32_t> bins) {
  if (bins.empty()) return 0;
  size_t low = 0;
  size_t high = bins.size() - 1;
  uint32_t left_low = bins[low];
  uint32_t left_high = bins[high];
  while (low != high) {
    if (left_low >= left_high) {
      left_low -= left_high;
      left_high = bins[--high];
    } else {
      left_high -= left_low;
      left_low = bins[++low];
    }
  }
  return low;
}

}  // namespace

double AnalyzeAeGridStats(const ParsedSpatialStats& stats, uint32_t target_mean, std::optional<uint32_t> region_index,
                          bool enable_logs, float max_saturated_fraction, double abs_max_delta_stops) {
  CHECK_GE(max_saturated_fraction, 0.0F);
  CHECK_LT(max_saturated_fraction, 1.0F);

  GridTotals totals;
  if (region_index && *region_index < RegionCount(stats)) {
    if (enable_logs) LOG(INFO) << "analyze stats from region index = " << *region_index;
    totals = AddUp(stats.post_lsc, *region_index, *region_index + 1);
  } else {
    if (enable_logs) LOG(INFO) << "analyze stats from the full grid";
    totals = AddUp(stats.post_lsc, 0, RegionCount(stats));
  }
  if (enable_logs) {
    LOG(INFO) << "rggb_count = " << totals.rggb_count << "; saturation_count = " << totals.saturation_count
              << "; dark_count = " << totals.dark_count << "; total_count = " << totals.total_count()
              << "; target_mean = " << target_mean << "; abs_max_delta_stops = " << abs_max_delta_stops;
  }

  if (totals.total_count() == 0) return 0;
  if (target_mean <= kAeStatsDarkLevel) return totals.dark_count < totals.total_count() ? -abs_max_delta_stops : 0;
  if (target_mean >= kAeStatsSaturationLevel) {
    return totals.saturation_count < totals.total_count() ? abs_max_delta_stops : 0;
  }
  return DeltaTowardMean(totals, target_mean, max_saturated_fraction, abs_max_delta_stops, enable_logs);
}

double SimpleHistogramExposureAnalyzer::AnalyzeHistogram(std::span<const uint32_t> luma_bins, float target_fraction,
                                                         double abs_max_delta_stops, bool enable_logs) {
  const auto target_median = SaturatingCast<uint32_t>(target_fraction * static_cast<float>(luma_bins.size()));
  const size_t median = MedianBin(luma_bins);
  if (enable_logs) {
    LOG(INFO) << "AnalyzeHistogram() median = " << median << "; target_median = " << target_median
              << "; abs_max_delta_exposure = " << abs_max_delta_stops;
  }
  if (median == 0) return target_median > 0 ? abs_max_delta_stops : 0;
  if (target_median == 0) return -abs_max_delta_stops;
  const double delta = std::log2(target_median / static_cast<double>(median));
  if (enable_logs) LOG(INFO) << "delta_stops = " << delta;
  return std::clamp(delta, -abs_max_delta_stops, abs_max_delta_stops);
}

void DumpAeStats(const ParsedSpatialStats& stats) {
  LOG(INFO) << "ParsedSpatialStats: " << "; region_pixel_width = " << stats.region_pixel_width
            << "; region_pixel_height = " << stats.region_pixel_height
            << "; valid_region_count = " << stats.valid_region_count << "; roi_start_x = " << stats.roi_start_x
            << "; roi_start_y = " << stats.roi_start_y;
  const ParsedGridStats& grid = stats.post_lsc;
  for (uint32_t i = 0; i < RegionCount(stats); ++i) {
    LOG(INFO) << "ParsedGridSpatialStats region# = " << i << "; red_sum = " << grid.red_sum[i]
              << "; gr_sum = " << grid.gr_sum[i] << "; gb_sum = " << grid.gb_sum[i]
              << "; blue_sum = " << grid.blue_sum[i] << "; red_counts = " << grid.red_counts[i]
              << "; gr_counts = " << grid.gr_counts[i] << "; gb_counts = " << grid.gb_counts[i]
              << "; blue_counts = " << grid.blue_counts[i]
              << "; red_saturation_counts = " << grid.red_saturation_counts[i]
              << "; gr_saturation_counts = " << grid.gr_saturation_counts[i]
              << "; gb_saturation_counts = " << grid.gb_saturation_counts[i]
              << "; blue_saturation_counts = " << grid.blue_saturation_counts[i]
              << "; red_dark_counts = " << grid.red_dark_counts[i] << "; gr_dark_counts = " << grid.gr_dark_counts[i]
              << "; gb_dark_counts = " << grid.gb_dark_counts[i] << "; blue_dark_counts = " << grid.blue_dark_counts[i];
  }
}

void DumpAeStats(const ParsedRgbyHistogram& histogram) {
  LOG(INFO) << "Number of RGB bins = " << histogram.rgb_bin_count << " , luma bins = " << histogram.luma_bin_count;
  const ParsedRgbyHistogram::Region& region = histogram.regions.front();
  for (size_t i = 0; i < std::min({region.red.size(), region.green.size(), region.blue.size()}); ++i) {
    LOG(INFO) << "bin_index = " << i << "; RedPixelCount = " << region.red[i]
              << "; GreenPixelCount = " << region.green[i] << "; BluePixelCount = " << region.blue[i];
  }
  for (size_t i = 0; i < region.luma.size(); ++i) {
    LOG(INFO) << "bin_index = " << i << "; LumaPixelCount = " << region.luma[i];
  }
}

}  // namespace rezaz
