#include "platform/algorithms/z3a/exposure_meter.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <span>

#include <absl/container/inlined_vector.h>

#include "platform/processor/widest_vectors.h"

namespace rezaz::z3a {
namespace {

constexpr int kSubjectWeight = 4;
constexpr double kBrightest = 32767;

// A hundredth of the pixels may be brighter than this.
constexpr double kWhite = 0.85 * kBrightest;
constexpr double kWhiteShare = 0.01;

using Subjects = absl::InlinedVector<RectF, 4>;

struct Channel {
  const Plane<int32_t>& sums;
  const Plane<uint16_t>& counts;
  const Plane<uint32_t>& saturated_sums;
  const Plane<uint16_t>& saturated_counts;

  // A pixel has 15 bits and the counts have 16 each, so that the sum has 32.
  uint32_t Sum(size_t cell) const { return static_cast<uint32_t>(std::max(sums[cell], 0)) + saturated_sums[cell]; }
  uint32_t Count(size_t cell) const { return counts[cell] + saturated_counts[cell]; }
};

std::array<Channel, 4> SplitChannels(const ParsedGridStats& grid) {
  return {{{grid.red_sum, grid.red_counts, grid.saturation_sums[0], grid.red_saturation_counts},
           {grid.gr_sum, grid.gr_counts, grid.saturation_sums[1], grid.gr_saturation_counts},
           {grid.gb_sum, grid.gb_counts, grid.saturation_sums[2], grid.gb_saturation_counts},
           {grid.blue_sum, grid.blue_counts, grid.saturation_sums[3], grid.blue_saturation_counts}}};
}

// In sensor-output pixels.
Subjects FindSubjects(const AeAlgoInput& input) {
  const RectF& crop = input.final_crop_window;
  const auto in_pixels = [&](const RectF& rect) {
    return RectF(crop.left() + rect.left() * crop.width(), crop.top() + rect.top() * crop.height(),
                 crop.left() + rect.right() * crop.width(), crop.top() + rect.bottom() * crop.height());
  };
  if (input.touch_roi && input.touch_roi->enabled) return {in_pixels(input.touch_roi->roi)};

  Subjects heads;
  if (!input.heads) return heads;
  for (const FaceRoiSet::Face& head : std::span(input.heads->faces).first(input.heads->count))
    heads.push_back(in_pixels(head.rect));
  return heads;
}

bool LiesInSubject(const ParsedSpatialStats& stats, size_t cell, const Subjects& subjects) {
  const float x = stats.roi_start_x + (cell % stats.grid_width + 0.5F) * stats.region_pixel_width;
  const float y = stats.roi_start_y + (cell / stats.grid_width + 0.5F) * stats.region_pixel_height;
  return std::ranges::any_of(subjects, [&](const RectF& rect) {
    return rect.left() <= x && x < rect.right() && rect.top() <= y && y < rect.bottom();
  });
}

WIDEST_VECTORS uint64_t AddUpSums(const Channel& channel, size_t cell_count) {
  uint64_t sum = 0;
  for (size_t cell = 0; cell < cell_count; ++cell) sum += channel.Sum(cell);
  return sum;
}

WIDEST_VECTORS uint32_t AddUp(const Plane<uint16_t>& counts, size_t cell_count) {
  uint32_t sum = 0;
  for (size_t cell = 0; cell < cell_count; ++cell) sum += counts[cell];
  return sum;
}

// How many pixels are saturated, or lie in a cell whose mean is above `level`.
WIDEST_VECTORS uint32_t CountAbove(const Channel& channel, size_t cell_count, uint32_t level) {
  uint32_t above = 0;
  for (size_t cell = 0; cell < cell_count; ++cell) {
    const uint32_t count = channel.Count(cell);
    above += channel.Sum(cell) > level * count ? count : channel.saturated_counts[cell];
  }
  return above;
}

}  // namespace

std::optional<MeterReading> ReadMeter(const AeAlgoInput& input, int likely_headroom_steps) {
  const ParsedSpatialStats* stats = input.single != nullptr ? input.single : input.first;
  if (stats == nullptr || !stats->valid || stats->grid_width == 0) return std::nullopt;

  const std::array<Channel, 4> channels = SplitChannels(stats->post_lsc);
  const size_t cell_count = std::min<size_t>(stats->valid_region_count, kMaxRegions);
  const Subjects subjects = FindSubjects(input);
  uint64_t sum = 0;
  uint32_t count = 0;
  uint32_t saturated = 0;
  for (const Channel& channel : channels) {
    sum += AddUpSums(channel, cell_count);
    count += AddUp(channel.counts, cell_count);
    saturated += AddUp(channel.saturated_counts, cell_count);
  }
  count += saturated;
  const uint32_t all = count;
  for (size_t cell = 0; !subjects.empty() && cell < cell_count; ++cell) {
    if (!LiesInSubject(*stats, cell, subjects)) continue;
    for (const Channel& channel : channels) {
      sum += uint64_t{kSubjectWeight - 1} * channel.Sum(cell);
      count += (kSubjectWeight - 1) * channel.Count(cell);
    }
  }
  if (count == 0) return std::nullopt;

  const double mean = std::max(static_cast<double>(sum) / count, 1.0);
  const double gain_to_frame = mean / kTargetLevel;
  const auto share_above = [&](double level) {
    if (level >= kBrightest) return static_cast<double>(saturated) / all;  // no mean is above that
    uint32_t above = 0;
    for (const Channel& channel : channels)
      above += CountAbove(channel, cell_count, static_cast<uint32_t>(std::max(level, 0.0)));
    return static_cast<double>(above) / all;
  };
  MeterReading reading{.mean_level = mean, .highlight_share = share_above(stats->saturation[0] * gain_to_frame)};
  const auto keeps_white = [&](int headroom_steps) {
    const double white = kWhite * gain_to_frame * std::exp2(-headroom_steps * kHeadroomStep);
    // How bright a washed-out part is shows once the exposure has come down.
    return white > kBrightest || share_above(white) <= kWhiteShare;
  };
  int& steps = reading.headroom_steps = likely_headroom_steps;
  const bool is_right = (steps == 0 || keeps_white(steps)) && (steps == kMostHeadroomSteps || !keeps_white(steps + 1));
  if (!is_right) steps = *std::ranges::partition_point(std::views::iota(1, kMostHeadroomSteps + 1), keeps_white) - 1;
  return reading;
}

}  // namespace rezaz::z3a
