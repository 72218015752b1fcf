#include "platform/algorithms/z3a/exposure_meter.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "platform/processor/widest_vectors.h"

namespace rezaz::z3a {
namespace {

using rezaz_api::Range;

constexpr int kSubjectWeight = 4;

// In stops.
constexpr double kClear = 0.2;  // to which a clear frame tells its shortfall
constexpr double kFair = 1;     // to which it does so well enough that the likeliest one is about right
constexpr double kDark = 0.5;   // by which a picture is too dark to tell much about shadows

// Two pictures that are equally bright, but for noise, are alike if their pixels differ by less than this share of it.
constexpr double kSameMean = 1.01;
constexpr double kAlike = 0.14;

// Somebody else's flash may light so many, as the sensor reads its rows one after the other.
constexpr int kMostFlashFrames = 2;

// The brighter a thing, the rarer it is: with half the exposure, half to this power of what is washed out stays so. The
// likely power fits most scenes. The careful one lets less stay, so that exposure does not overshoot at a wall that is
// just too bright.
constexpr double kLikelyRarity = 0.5;
constexpr double kCarefulRarity = 3;

// The mean levels that a picture may have: the 18 % grey of a photographer's card where hardly more of it than this is
// white, and half as much where eight times more of it is, but not less than the last.
constexpr double kGreyLevel = 6000;
constexpr double kToleratedWhite = 1.0 / 80;
constexpr double kDarkestLevel = 2828;

constexpr double kFullScale = 32768;

// Nearer to where it is washed out, skin would not tell how light it is. Tone mapping adds the rest.
constexpr double kMostSkin = 0.8 * kLightestSkin;

// Of the picture. One that is smaller may be on a poster or a screen.
constexpr float kSmallFace = 0.01F;

// For so many frames a head still counts where it was. Who turns away for a moment is not to become white.
constexpr int kHeadsKept = 12;

double LevelFor(double white_share) {
  return std::clamp(kGreyLevel * std::cbrt(kToleratedWhite / std::max(white_share, kToleratedWhite)), kDarkestLevel,
                    kGreyLevel);
}

// The level from which on a colour has more than so many pixels.
double FindBrightest(std::span<const uint32_t> bins, uint64_t count) {
  size_t bin = bins.size();
  for (uint64_t found = 0; bin > 1 && found <= count;) found += bins[--bin];
  return (bin + 0.5) * kFullScale / bins.size();
}

// How many stops the picture lacks until its lightest things are white, if it gets as many more as exposure wants. The
// less of it is about as light as they are, the fewer stops count. Where they are washed out, it may lack none.
Range<double> FindMissingWhite(const ParsedRgbyHistogram::Region& colors, const WhiteBalanceConfig& white_balance,
                               double washed_out, double shortfall) {
  constexpr double kWhite = 0.8 * kFullScale;
  constexpr double kMostMissing = 1.5;
  constexpr double kLightest = 1.0 / 40, kMuch = 1.0 / 10;                                 // shares of the picture
  const auto pixels = std::reduce(colors.green.begin(), colors.green.end(), uint64_t{0});  // of each colour
  const std::pair<std::span<const uint32_t>, double> channels[] = {
      {colors.red, white_balance.r / white_balance.g_even},
      {colors.green, 1},
      {colors.blue, white_balance.b / white_balance.g_even}};
  bool is_washed_out = false;
  double lightest = 0;  // of any colour, since none is to burn out
  double much = 1;      // of all of them, since white things have them all
  for (const auto& [bins, gain] : channels) {
    const double level = FindBrightest(bins, kLightest * pixels);
    is_washed_out |= level > washed_out;
    lightest = std::max(lightest, gain * level);
    much *= gain * FindBrightest(bins, kMuch * pixels);
  }
  const double missing = std::log2(kWhite / lightest) - std::log2(lightest / std::cbrt(much)) - shortfall;
  const double most = std::clamp(missing, 0.0, kMostMissing);
  return {is_washed_out ? 0 : most, most};
}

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
    sum += weight * other.sum;
    washed_out_sum += weight * other.washed_out_sum;
    count += weight * other.count;
  }

  // As ExposureForecast::Mean, but what only more exposure washes out counts as still getting brighter.
  double Sum(double gain, double staying) const {
    return gain * sum + (gain < 1 ? staying : 1) * (1 - gain) * washed_out_sum;
  }

  double mean() const { return 1.0 * sum / std::max<uint64_t>(count, 1); }

  uint64_t sum = 0;
  uint64_t washed_out_sum = 0;
  uint64_t count = 0;
};

WIDEST_VECTORS Light Measure(const Channel& channel, Span cells) {
  uint64_t sum = 0;
  uint64_t washed_out_sum = 0;
  uint32_t count = 0;
  for (size_t cell = cells.begin; cell < cells.end; ++cell) {
    sum += channel.Sum(cell);
    washed_out_sum += channel.saturated_sums[cell];
    count += channel.Count(cell);
  }
  return {sum, washed_out_sum, count};
}

float Area(const RectF& rect) { return std::max(rect.width(), 0.0F) * std::max(rect.height(), 0.0F); }

// Of touched regions, which may follow what moves.
bool IsSameSubject(const std::optional<RectF>& a, const std::optional<RectF>& b) {
  if (a == b) return true;
  if (!a || !b) return false;
  const RectF shared(std::max(a->left(), b->left()), std::max(a->top(), b->top()), std::min(a->right(), b->right()),
                     std::min(a->bottom(), b->bottom()));
  return 3 * Area(shared) > Area(*a) + Area(*b);  // more than half of what both hold
}

// In stops, the most exposure with which the picture is not too bright.
double FindMost(const auto& is_too_bright) {
  double low = -8, high = 14;
  for (int i = 0; i < 13; ++i) {
    const double middle = std::midpoint(low, high);
    (is_too_bright(std::exp2(middle)) ? high : low) = middle;
  }
  return std::midpoint(low, high);
}

}  // namespace

std::optional<MeterReading> ExposureMeter::Read(const AeAlgoInput& input, const RectF& shown,
                                                const WhiteBalanceConfig& white_balance) {
  const bool is_single = input.single != nullptr;
  const ParsedSpatialStats* stats = is_single ? input.single : input.first;
  const ParsedRgbyHistogram* histograms = is_single ? input.single_histogram.get() : input.first_histogram.get();
  if (stats == nullptr || !stats->valid || stats->grid_width == 0 || histograms == nullptr) return std::nullopt;

  const std::array<Channel, 4> channels = SplitChannels(stats->post_lsc);
  const auto measure = [&](const Cells& cells) {
    Light light;
    cells.ForEachRun([&](Span run) {
      for (const Channel& channel : channels) light.Add(Measure(channel, run), 1);
    });
    return light;
  };
  const auto find_in_crop = [&](const RectF& part) {
    const RectF& crop = input.final_crop_window;
    return Cells(*stats, {crop.left() + part.left() * crop.width(), crop.top() + part.top() * crop.height(),
                          crop.left() + part.right() * crop.width(), crop.top() + part.bottom() * crop.height()});
  };
  std::optional<RectF> touched;
  if (input.touch_roi && input.touch_roi->enabled) touched = input.touch_roi->roi;
  const Light all = measure({*stats, shown});
  const Light light = touched ? measure(find_in_crop(*touched)) : all;
  if (light.count == 0 || all.count == 0) return std::nullopt;
  Light heads;
  Light lightest_skin;
  const bool has_heads = input.heads && input.heads->count > 0;
  if (has_heads) {
    last_heads_ = input.heads;
    frames_without_heads_ = 0;
  } else if (++frames_without_heads_ > kHeadsKept) {
    last_heads_.reset();
  }
  if (last_heads_) {
    for (const FaceRoiSet::Face& head : std::span(last_heads_->faces).first(last_heads_->count)) {
      if (Area(head.rect) == 0) continue;  // it is not in the picture
      heads.Add(measure(find_in_crop(head.rect)), kSubjectWeight - 1);
      if (head.turned_away || Area(head.rect) < kSmallFace) continue;
      find_in_crop(head.skin()).ForEachRun([&](Span run) {
        for (; run.begin < run.end; ++run.begin) {
          Light cell;
          for (const Channel& channel : channels) cell.Add(Measure(channel, {run.begin, run.begin + 1}), 1);
          if (cell.mean() > lightest_skin.mean()) lightest_skin = cell;
        }
      });
    }
  }

  ExposureForecast picture(histograms->regions[0], stats->saturation[0]);
  const double pixels = picture.count();
  if (pixels == 0) return std::nullopt;
  const auto forecast_alone = [&](const std::vector<uint32_t>& color) {
    return ExposureForecast({.red = color, .green = color, .blue = color}, stats->saturation[0]);
  };
  const ExposureForecast red = forecast_alone(histograms->regions[0].red);
  const ExposureForecast blue = forecast_alone(histograms->regions[0].blue);
  const auto find_shortfall = [&](auto find_staying) {
    return FindMost([&](double gain) {
      const double staying = find_staying(gain);
      if (touched) return light.Sum(gain, staying) > kGreyLevel * light.count;
      // Before a dark room, faces would be washed out.
      if (lightest_skin.Sum(gain, staying) > kMostSkin * lightest_skin.count) return true;
      const double mean = (pixels * picture.Mean(gain, staying) + heads.Sum(gain, staying)) / (pixels + heads.count);
      // What is grey after white balance is as white in green, which is half of all pixels.
      const double white_color = std::max(red.WhiteShare(gain * white_balance.r / white_balance.g_even, staying),
                                          blue.WhiteShare(gain * white_balance.b / white_balance.g_even, staying));
      return mean > LevelFor(std::max(picture.WhiteShare(gain, staying), white_color / 2));
    });
  };
  const auto find_likely_shortfall = [&](double rarity) {
    return find_shortfall([&](double gain) { return std::pow(std::min(gain, 1.0), rarity); });
  };
  MeterReading reading = {.mean_level = std::max(1.0 * light.sum / light.count, 1.0),
                          .picture_level = std::max(1.0 * all.sum / all.count, 1.0),
                          .is_touched = touched.has_value(),
                          .least_shortfall = find_shortfall([](double) { return 1; }),
                          .most_shortfall = find_shortfall([](double) { return 0; })};
  if (has_heads && lightest_skin.count > 0) reading.lightest_skin = lightest_skin.mean();
  const double doubt = reading.most_shortfall - reading.least_shortfall;
  reading.is_clear = doubt < kClear;
  picture.AdjustTo(reading.picture_level);
  if (last_clear_ && !IsSameSubject(last_clear_->touched, touched)) last_clear_.reset();
  if (reading.is_clear) {
    if (reading.most_shortfall < kDark) last_clear_ = {picture, reading.most_shortfall, touched};
  } else if (const std::optional<Stops> more_light = CompareLight(picture)) {
    const auto limit = std::pair(reading.least_shortfall, reading.most_shortfall);
    reading.least_shortfall = std::clamp(last_clear_->shortfall - more_light->max, limit.first, limit.second);
    reading.most_shortfall = std::clamp(last_clear_->shortfall - more_light->min, limit.first, limit.second);
    reading.is_clear = true;
    // As if no pixel were washed out, since compensation is not to decide whether a photo needs the flash.
    reading.picture_level = std::max(last_clear_->picture.Mean(1) * std::exp2(more_light->min), 1.0);
    if (!touched) reading.mean_level = reading.picture_level;
  } else if (doubt < kFair) {
    last_clear_ = {picture, find_likely_shortfall(kLikelyRarity), touched};
    reading.is_clear = true;
  } else {
    reading.most_shortfall = find_likely_shortfall(kCarefulRarity);
  }
  reading.missing_white =
      FindMissingWhite(histograms->regions[0], white_balance, stats->saturation[0], reading.most_shortfall);
  return reading;
}

std::optional<ExposureMeter::Stops> ExposureMeter::CompareLight(const ExposureForecast& picture) {
  if (!last_clear_) return std::nullopt;
  const ExposureForecast& known = last_clear_->picture;
  const auto find_light = [&](double mean) { return FindMost([&](double gain) { return known.Mean(gain) > mean; }); };
  const double mean = picture.Mean(1);
  const Stops more_light = {find_light(mean / kSameMean), find_light(mean * kSameMean)};
  if (known.Difference(std::exp2(std::midpoint(more_light.min, more_light.max)), picture) < kAlike * mean) {
    last_clear_->unlike_frames = 0;
    return more_light;
  }
  if (++last_clear_->unlike_frames > kMostFlashFrames) last_clear_.reset();
  return std::nullopt;
}

}  // namespace rezaz::z3a
