#include "platform/algorithms/z3a/exposure_meter.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <span>

#include "platform/processor/widest_vectors.h"

namespace rezaz::z3a {
namespace {

constexpr int kSubjectWeight = 4;
constexpr double kBrightest = 32767;

// A hundredth of the pixels may be brighter than this. The headroom is taken back at twice as many: each step of it
// saturates a few more, and the loop would swing between two exposures.
constexpr double kWhite = 0.85 * kBrightest;
constexpr double kWhiteShare = 0.01;
constexpr double kMostWhiteShare = 0.02;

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

// Neighbouring cells of one direction of the grid.
struct Span {
  size_t begin = 0;
  size_t end = 0;
};

// The cells whose middle lies between `from` and `to`. Where there is none, the cell that holds their midpoint.
Span FindCells(float from, float to, uint32_t start, uint32_t cell_size, size_t count) {
  const auto in_cells = [&](float place) { return (place - start) / cell_size; };
  const auto limit = [&](float cell) { return static_cast<size_t>(std::clamp<float>(cell, 0, count)); };
  const Span cells = {limit(std::ceil(in_cells(from) - 0.5F)), limit(std::ceil(in_cells(to) - 0.5F))};
  if (cells.begin < cells.end) return cells;
  const size_t cell = std::min(limit(in_cells((from + to) / 2)), count - 1);
  return {cell, cell + 1};
}

// A rectangle of the grid, row by row, or in one go where it has all columns.
class Cells {
 public:
  Cells(const ParsedSpatialStats& stats, const RectF& area)
      : grid_width_(stats.grid_width),
        columns_{0, stats.grid_width},
        rows_{0, std::min<size_t>(stats.valid_region_count, kMaxRegions) / stats.grid_width} {
    if (!(area.width() > 0 && area.height() > 0) || stats.region_pixel_width == 0 || stats.region_pixel_height == 0 ||
        rows_.end == 0)
      return;
    columns_ = FindCells(area.left(), area.right(), stats.roi_start_x, stats.region_pixel_width, columns_.end);
    rows_ = FindCells(area.top(), area.bottom(), stats.roi_start_y, stats.region_pixel_height, rows_.end);
  }

  void ForEachRun(const auto& visit) const {
    if (columns_.end - columns_.begin == grid_width_) {
      return visit(Span(rows_.begin * grid_width_, rows_.end * grid_width_));
    }
    for (size_t row = rows_.begin; row < rows_.end; ++row)
      visit(Span(row * grid_width_ + columns_.begin, row * grid_width_ + columns_.end));
  }

 private:
  size_t grid_width_;
  Span columns_;
  Span rows_;
};

WIDEST_VECTORS uint64_t AddUp(const Plane<int32_t>& sums, Span cells) {
  uint64_t sum = 0;
  for (size_t cell = cells.begin; cell < cells.end; ++cell) sum += static_cast<uint32_t>(std::max(sums[cell], 0));
  return sum;
}

WIDEST_VECTORS uint64_t AddUp(const Plane<uint32_t>& sums, Span cells) {
  uint64_t sum = 0;
  for (size_t cell = cells.begin; cell < cells.end; ++cell) sum += sums[cell];
  return sum;
}

WIDEST_VECTORS uint32_t AddUp(const Plane<uint16_t>& counts, Span cells) {
  uint32_t sum = 0;
  for (size_t cell = cells.begin; cell < cells.end; ++cell) sum += counts[cell];
  return sum;
}

// How many pixels are saturated, or lie in a cell whose mean is above `level`.
WIDEST_VECTORS uint32_t CountAbove(const Channel& channel, Span cells, uint32_t level) {
  uint32_t above = 0;
  for (size_t cell = cells.begin; cell < cells.end; ++cell) {
    const uint32_t count = channel.Count(cell);
    above += channel.Sum(cell) > level * count ? count : channel.saturated_counts[cell];
  }
  return above;
}

// All pixels of some cells.
struct Light {
  void Add(const Light& other, int weight) {
    sum += weight * other.sum;
    count += weight * other.count;
    saturated_green_sum += weight * other.saturated_green_sum;
    saturated_sum += weight * other.saturated_sum;
    saturated_count += weight * other.saturated_count;
  }

  // At least 1.
  double Mean(double saturated_level) const {
    const double saturated = saturated_sum * saturated_level + saturated_green_sum * std::min(saturated_level, 1.0);
    return std::max((sum + saturated) / (count + saturated_count), 1.0);
  }

  uint64_t sum = 0;  // these two without the saturated ones
  uint64_t count = 0;
  uint64_t saturated_green_sum = 0;
  uint64_t saturated_sum = 0;  // of red and blue
  uint64_t saturated_count = 0;
};

Light Measure(std::span<const Channel> channels, const Cells& cells) {
  Light light;
  cells.ForEachRun([&](Span run) {
    for (size_t i = 0; i < channels.size(); ++i) {
      const bool is_green = i == 1 || i == 2;
      light.sum += AddUp(channels[i].sums, run);
      light.count += AddUp(channels[i].counts, run);
      (is_green ? light.saturated_green_sum : light.saturated_sum) += AddUp(channels[i].saturated_sums, run);
      light.saturated_count += AddUp(channels[i].saturated_counts, run);
    }
  });
  return light;
}

// The headroom of a frame whose level is `gain` times the target. From the level `saturated` on, pixels look alike.
int FindHeadroom(double gain, double saturated, int before, const auto& share_above) {
  const auto white_level = [&](int steps) { return kWhite * gain * std::exp2(-steps * kHeadroomStep); };
  const auto keeps_white = [&](int steps) { return share_above(white_level(steps)) <= kWhiteShare; };
  // How bright a washed-out part is shows once the exposure has come down.
  const auto is_unknown = [&](int steps) { return white_level(steps) > saturated; };
  if (is_unknown(kMostHeadroomSteps)) return before;
  if (!is_unknown(before) && share_above(white_level(before)) <= kMostWhiteShare &&
      (before == kMostHeadroomSteps || !keeps_white(before + 1)))
    return before;

  constexpr int kEnd = kMostHeadroomSteps + 1;
  const int first_known = *std::ranges::partition_point(std::views::iota(0, kEnd), is_unknown);
  const int first_too_many = *std::ranges::partition_point(std::views::iota(first_known, kEnd), keeps_white);
  return first_too_many > first_known ? first_too_many - 1 : std::min(before, std::max(first_known - 1, 0));
}

}  // namespace

std::optional<MeterReading> ReadMeter(const AeAlgoInput& input, const MeterSettings& settings) {
  const ParsedSpatialStats* stats = input.single != nullptr ? input.single : input.first;
  if (stats == nullptr || !stats->valid || stats->grid_width == 0) return std::nullopt;

  const std::array<Channel, 4> channels = SplitChannels(stats->post_lsc);
  const auto measure_in_crop = [&](const RectF& part) {
    const RectF& crop = input.final_crop_window;
    return Measure(
        channels,
        Cells(*stats, {crop.left() + part.left() * crop.width(), crop.top() + part.top() * crop.height(),
                       crop.left() + part.right() * crop.width(), crop.top() + part.bottom() * crop.height()}));
  };
  if (input.touch_roi && input.touch_roi->enabled) {
    const Light touched = measure_in_crop(input.touch_roi->roi);
    if (touched.count + touched.saturated_count == 0) return std::nullopt;
    return MeterReading{.mean_level = touched.Mean(settings.saturated_level), .headroom_steps = kMostHeadroomSteps};
  }

  const Cells shown(*stats, settings.shown);
  Light light = Measure(channels, shown);
  const double count = light.count + light.saturated_count;
  if (count == 0) return std::nullopt;
  const double saturated_share = light.saturated_count / count;
  if (input.heads) {
    for (const FaceRoiSet::Face& head : std::span(input.heads->faces).first(input.heads->count))
      light.Add(measure_in_crop(head.rect), kSubjectWeight - 1);
  }

  const auto share_above = [&](double level) {
    if (level >= kBrightest) return saturated_share;  // no mean is above that
    uint32_t above = 0;
    shown.ForEachRun([&](Span run) {
      for (const Channel& channel : channels)
        above += CountAbove(channel, run, static_cast<uint32_t>(std::max(level, 0.0)));
    });
    return above / count;
  };
  const double mean = light.Mean(settings.saturated_level);
  const double gain = mean / kTargetLevel;
  return MeterReading{.mean_level = mean,
                      .highlight_share = share_above(stats->saturation[0] * gain),
                      .headroom_steps = FindHeadroom(gain, stats->saturation[0], settings.headroom_steps, share_above)};
}

}  // namespace rezaz::z3a
