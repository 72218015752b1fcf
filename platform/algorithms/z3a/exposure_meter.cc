#include "platform/algorithms/z3a/exposure_meter.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "platform/processor/widest_vectors.h"

namespace rezaz::z3a {
namespace {

constexpr int kSubjectWeight = 4;
constexpr double kFullScale = 32768;
constexpr double kHighlightProtection = 0.5;  // stops

// In most pictures, the parts that are twice as bright are as many times smaller, in stops.
constexpr double kFalloff = 2;

// How bright this share of the pixels may be, as a part of the level from which on all look alike.
struct Highlights {
  double share;
  double level;
};
constexpr Highlights kWhite = {0.02, 0.95};
constexpr Highlights kLargeAndBright = {0.075, 0.86};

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

// All pixels of some cells.
struct Light {
  void Add(const Light& other, int weight) {
    dim_sum += weight * other.dim_sum;
    dim_count += weight * other.dim_count;
    sum += weight * other.sum;
    count += weight * other.count;
  }

  uint64_t dim_sum = 0;  // of the cells that are not saturated
  uint64_t dim_count = 0;
  uint64_t sum = 0;
  uint64_t count = 0;
};

// From the mean level `saturation` on, a cell is saturated. Single pixels that are so count for `lamps` of their level.
WIDEST_VECTORS Light Measure(const Channel& channel, uint32_t saturation, float lamps, Span cells) {
  uint64_t dim_sum = 0;
  uint32_t dim_count = 0;
  uint64_t sum = 0;
  uint32_t count = 0;
  for (size_t cell = cells.begin; cell < cells.end; ++cell) {
    const uint32_t cell_sum = channel.Sum(cell);
    const uint32_t cell_count = channel.Count(cell);
    const uint32_t counted = cell_sum - static_cast<uint32_t>((1 - lamps) * channel.saturated_sums[cell]);
    const bool is_dim = counted < saturation * cell_count;
    dim_sum += is_dim ? counted : 0;
    dim_count += is_dim ? cell_count : 0;
    sum += cell_sum;
    count += cell_count;
  }
  return {dim_sum, dim_count, sum, count};
}

using Histogram = ParsedRgbyHistogram::Region;

double CountPixels(const Histogram& histogram, size_t bin) {
  return 1.0 * histogram.red[bin] + 2.0 * histogram.green[bin] + histogram.blue[bin];
}

// The pixels from this level on.
double CountFrom(const Histogram& histogram, double level) {
  double count = 0;
  for (size_t bin = std::ceil(level / kFullScale * histogram.red.size()); bin < histogram.red.size(); ++bin)
    count += CountPixels(histogram, bin);
  return count;
}

// The level that so many pixels exceed.
double FindLevel(const Histogram& histogram, double count) {
  for (size_t bin = histogram.red.size(); bin-- > 0;) {
    const double pixels = CountPixels(histogram, bin);
    if (pixels > 0 && pixels >= count) return (bin + 1 - count / pixels) * kFullScale / histogram.red.size();
    count -= pixels;
  }
  return 0;
}

// The stops that a frame lacks until such a part of it is as bright as it may be. How much too bright a washed-out part
// is shows once there is less light; until then its size tells.
double FindRoom(const Histogram& histogram, double saturation, const Highlights& part) {
  constexpr double kLeastExcess = 0.5;
  const double pixels = CountFrom(histogram, 0);
  const double saturated = CountFrom(histogram, saturation);
  const double bright = part.share * pixels;
  const double level = std::clamp(FindLevel(histogram, bright), 1.0, saturation);
  const double room = std::log2(part.level * saturation / level);
  if (saturated <= bright) return room;
  return room - std::max(std::log2(saturated / bright) / kFalloff * (1 - saturated / pixels), kLeastExcess);
}

// The stops that a frame lacks until its mean is at `level`. More light leaves a lamp as it is, and so does less, up to
// how much brighter it is than it looks: about twice, but where all is washed out alike perhaps hardly. Still, such a
// frame gets half the light at most.
double FindShortfall(const Light& light, double saturation, double level) {
  const double dim_share = 1.0 * light.dim_count / light.count;
  const double dim = std::max(1.0 * light.dim_sum / light.count, 1.0);
  const double lamps = saturation * (1 - dim_share);
  const double lamp_brightness = std::max(1 + dim_share, 2 * level / saturation);
  const double gain = (level - lamps) / dim;
  return std::log2(gain * lamp_brightness > 1 ? gain : level / (dim + lamp_brightness * lamps));
}

}  // namespace

std::optional<MeterReading> ReadMeter(const AeAlgoInput& input, const MeterSettings& settings) {
  const bool is_single = input.single != nullptr;
  const ParsedSpatialStats* stats = is_single ? input.single : input.first;
  const ParsedRgbyHistogram* histograms = is_single ? input.single_histogram.get() : input.first_histogram.get();
  if (stats == nullptr || !stats->valid || stats->grid_width == 0 || histograms == nullptr) return std::nullopt;

  // With less light than usual, lamps are to become darker like all the rest. With more, larger parts may be white.
  const double dimming = std::exp2(std::min(settings.compensation, 0.0));
  const double saturation = stats->saturation[0] * dimming;
  const double white_growth = std::exp2(kFalloff * std::max(settings.compensation, 0.0));

  const std::array<Channel, 4> channels = SplitChannels(stats->post_lsc);
  const auto measure = [&](const Cells& cells) {
    Light light;
    cells.ForEachRun([&](Span run) {
      for (const Channel& channel : channels) light.Add(Measure(channel, saturation, dimming, run), 1);
    });
    return light;
  };
  const auto measure_in_crop = [&](const RectF& part) {
    const RectF& crop = input.final_crop_window;
    return measure({*stats,
                    {crop.left() + part.left() * crop.width(), crop.top() + part.top() * crop.height(),
                     crop.left() + part.right() * crop.width(), crop.top() + part.bottom() * crop.height()}});
  };
  const bool is_touched = input.touch_roi && input.touch_roi->enabled;
  Light light = is_touched ? measure_in_crop(input.touch_roi->roi) : measure({*stats, settings.shown});
  if (light.count == 0) return std::nullopt;
  if (input.heads && !is_touched) {
    for (const FaceRoiSet::Face& head : std::span(input.heads->faces).first(input.heads->count))
      light.Add(measure_in_crop(head.rect), kSubjectWeight - 1);
  }

  const auto shortfall = [&](double level) {
    return FindShortfall(light, saturation, level * std::exp2(settings.compensation));
  };
  const auto room = [&](const Highlights& part) {
    return FindRoom(histograms->regions[0], saturation, {part.share * white_growth, part.level});
  };
  MeterReading reading = {.mean_level = std::max(1.0 * light.sum / light.count, 1.0),
                          .shortfall = shortfall(kGreyLevel)};
  if (!is_touched) {
    const double least = shortfall(kTargetLevel);
    const double protective = shortfall(kTargetLevel * std::exp2(-kHighlightProtection));
    reading.shortfall =
        std::min(std::clamp(room(kWhite), least, reading.shortfall), std::max(room(kLargeAndBright), protective));
  }
  return reading;
}

}  // namespace rezaz::z3a
