#include "platform/imaging_driver/row_loops/develop_rows.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

#include "platform/imaging_driver/row_loops/raw_rows.h"
#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

using Row = std::vector<uint16_t>;
using ColorRow = std::array<Row, 3>;

constexpr int kWhite = kDevelopedLevels - 1;
constexpr int kBlack = kMostBelowBlack;  // of the colours ahead of the matrix, so that none is negative
constexpr int kCellFractionBits = 8;

uint16_t Clamp(int32_t value) { return std::clamp(value, 0, kWhite); }

WIDEST_VECTORS void Unpack(Mosaic::Packing packing, const std::byte* __restrict from, int count,
                           uint16_t* __restrict to) {
  const auto byte = [from](int index) { return std::to_integer<int>(from[index]); };
  if (packing == Mosaic::Packing::k16Bit) {
    std::memcpy(to, from, count * sizeof(uint16_t));
    for (int i = 0; i < count; ++i) to[i] = std::clamp<int16_t>(to[i], -kBlack, kWhite) + kBlack;
  } else if (packing == Mosaic::Packing::kRaw10) {
    for (int i = 0; i < count; ++i)
      to[i] = (byte(i + i / 4) << 6 | (byte(i / 4 * 5 + 4) >> 2 * (i % 4) & 0x3) << 4) + kBlack;
  } else {
    for (int i = 0; i < count; ++i)
      to[i] = (byte(i + i / 2) << 6 | (byte(i / 2 * 3 + 2) >> 4 * (i % 2) & 0xF) << 2) + kBlack;
  }
}

// Without the pixel itself: if its own noise chose its threshold, the dark ones would keep more of theirs.
WIDEST_VECTORS void AverageNeighbours(const uint16_t* __restrict above, const uint16_t* __restrict row,
                                      const uint16_t* __restrict below, int distance, int count,
                                      uint16_t* __restrict means) {
  for (int x = 0; x < count; ++x)
    means[x] = (above[x] >> 2) + (row[x - distance] >> 2) + (row[x + distance] >> 2) + (below[x] >> 2);
}

// Of pixels by the mean around each. Where the noise has risen, the level has too: it was darker before. Returns false
// where all would be 0, as in all but dark things at low gains.
WIDEST_VECTORS bool FindThresholds(const NoiseFilter& noise, float share, float rise, int count,
                                   uint16_t* __restrict values) {
  const uint32_t inverse = static_cast<uint32_t>((1 << 16) / rise);
  const uint32_t black = kBlack * ((1 << 16) - inverse);
  const uint32_t gain = static_cast<uint32_t>(share * rise * (1 << 10));
  const auto step = [=](uint32_t value) { return (value * inverse + black) >> (16 + NoiseFilter::kStepBits); };
  uint16_t darkest = UINT16_MAX;
  for (int x = 0; x < count; ++x) darkest = std::min(darkest, values[x]);
  if (step(darkest) >= noise.end_step) return false;
  for (int x = 0; x < count; ++x) {
    const uint32_t threshold = noise.thresholds[step(values[x])] * gain >> 10;
    values[x] = std::min<uint32_t>(threshold, NoiseFilter::kMostThreshold);
  }
  return true;
}

// The mean of the pixel, which no longer stands out, and its eight neighbours at that distance. Differences count in
// full up to the threshold, and less and less until twice that, where an edge begins.
WIDEST_VECTORS void RemoveNoise(const uint16_t* __restrict above, const uint16_t* __restrict row,
                                const uint16_t* __restrict below, int distance, const uint16_t* __restrict thresholds,
                                int count, uint16_t* __restrict to) {
  constexpr int kNinth = (1 << 16) / 9 + 1;
  static_assert(8 * NoiseFilter::kMostThreshold <= INT16_MAX);
  for (int x = 0; x < count; ++x) {
    const int16_t neighbours[] = {static_cast<int16_t>(above[x - distance]),
                                  static_cast<int16_t>(above[x]),
                                  static_cast<int16_t>(above[x + distance]),
                                  static_cast<int16_t>(row[x - distance]),
                                  static_cast<int16_t>(row[x + distance]),
                                  static_cast<int16_t>(below[x - distance]),
                                  static_cast<int16_t>(below[x]),
                                  static_cast<int16_t>(below[x + distance])};
    int16_t lowest = neighbours[0], highest = neighbours[0];
    for (const int16_t neighbour : neighbours) {
      lowest = std::min(lowest, neighbour);
      highest = std::max(highest, neighbour);
    }
    const int16_t most = thresholds[x], least = -most, own = row[x];
    const int16_t outside = own - std::max(std::min(own, highest), lowest);
    const int16_t here = own - std::max<int16_t>(std::min<int16_t>(outside, 4 * most), 4 * least);
    int16_t sum = 0;
    for (const int16_t neighbour : neighbours) {
      const int16_t difference = neighbour - here;
      const int16_t limited = std::max(std::min(difference, most), least);
      const int16_t excess = difference - limited;
      sum += limited - std::max(std::min(excess, most), least);
    }
    to[x] = here + (sum * kNinth >> 16);
  }
}

// The rows of a mosaic without their noise, continued beyond its edges by the nearest pixels of the same colour. Each
// is made when it is first asked for; the latest are kept.
class MosaicRows {
 public:
  MosaicRows(const Mosaic& mosaic, const NoiseFilter* noise)
      : mosaic_(mosaic), noise_(noise), passes_(noise != nullptr ? noise->passes : 0) {
    for (int pass = 0; pass <= passes_; ++pass) {
      // As many as the next pass, or the demosaicing, looks at from the first to the last.
      const int count = 1 + 2 * (pass < passes_ ? kDistances[pass] : 1);
      stages_[pass] = {std::vector(count, Row(mosaic.width + 2 * kMargin)), std::vector(count, -1)};
    }
  }

  const uint16_t* Get(int y) { return Get(passes_, y); }

 private:
  static constexpr std::array kDistances = {2, 4};  // of each pass: even, so that the colour is the same
  static constexpr int kMargin = kDistances.back();

  struct Stage {
    std::vector<Row> rows;
    std::vector<int> held;
  };

  const uint16_t* Get(int pass, int y) {
    y = y < 0 ? y & 1 : y >= mosaic_.height ? mosaic_.height - 2 + ((y - mosaic_.height) & 1) : y;
    Stage& stage = stages_[pass];
    const size_t slot = y % stage.rows.size();
    uint16_t* const row = stage.rows[slot].data() + kMargin;
    if (std::exchange(stage.held[slot], y) == y) return row;
    if (pass == 0) {
      Unpack(mosaic_.packing, mosaic_.data + y * mosaic_.stride, mosaic_.width, row);
    } else {
      Filter(pass, y, row);
    }
    for (int x = 0; x < kMargin; ++x) {
      row[-1 - x] = row[(x + 1) & 1];
      row[mosaic_.width + x] = row[mosaic_.width - 2 + (x & 1)];
    }
    return row;
  }

  void Filter(int pass, int y, uint16_t* to) {
    const int distance = kDistances[pass - 1];
    const uint16_t* const above = Get(pass - 1, y - distance);
    const uint16_t* const row = Get(pass - 1, y);
    const uint16_t* const below = Get(pass - 1, y + distance);
    const float share = pass == 1 ? 1 : noise_->second_share;
    const float down = static_cast<float>(y - mosaic_.height / 2) / static_cast<float>(mosaic_.width);
    constexpr int kBlock = 64;  // pixels that share a rise of the noise
    std::array<uint16_t, kBlock> thresholds;
    for (int x = 0; x < mosaic_.width; x += kBlock) {
      const int count = std::min(kBlock, mosaic_.width - x);
      const float right = static_cast<float>(x + count / 2 - mosaic_.width / 2) / static_cast<float>(mosaic_.width);
      const float rise = 1 + noise_->shading * (right * right + down * down);
      AverageNeighbours(above + x, row + x, below + x, distance, count, thresholds.data());
      if (FindThresholds(*noise_, share, rise, count, thresholds.data())) {
        RemoveNoise(above + x, row + x, below + x, distance, thresholds.data(), count, to + x);
      } else {
        std::copy_n(row + x, count, to + x);
      }
    }
  }

  const Mosaic& mosaic_;
  const NoiseFilter* const noise_;
  const int passes_;
  std::array<Stage, 1 + kDistances.size()> stages_;  // by the passes that its rows have behind them
};

// Without an overflow.
uint16_t MeanOf(uint16_t a, uint16_t b) { return (a & b) + ((a ^ b) >> 1); }

// `own` is the colour that this row has beside green, at the positions of parity `own_x`; `other` the one it lacks.
WIDEST_VECTORS void Demosaic(const uint16_t* __restrict above, const uint16_t* __restrict row,
                             const uint16_t* __restrict below, uint16_t own_x, int count, uint16_t* __restrict own,
                             uint16_t* __restrict green, uint16_t* __restrict other) {
  for (int x = 0; x < count; ++x) {
    const uint16_t here = row[x];
    const uint16_t beside = row[x - 1] + row[x + 1];
    const uint16_t upright = above[x] + below[x];
    const uint16_t falling = above[x - 1] + below[x + 1];
    const uint16_t rising = above[x + 1] + below[x - 1];
    const bool at_own = (x & 1) == own_x;
    own[x] = at_own ? here : beside / 2;
    green[x] = at_own ? MeanOf(beside, upright) / 2 : here;
    other[x] = at_own ? MeanOf(falling, rising) / 2 : upright / 2;
  }
}

WIDEST_VECTORS void JoinTiles(const uint16_t* __restrict red_row, const uint16_t* __restrict blue_row, bool red_is_odd,
                              int count, uint16_t* __restrict red, uint16_t* __restrict green,
                              uint16_t* __restrict blue) {
  for (int x = 0; x < count; ++x) {
    const uint16_t a = red_row[2 * x], b = red_row[2 * x + 1], c = blue_row[2 * x], d = blue_row[2 * x + 1];
    red[x] = red_is_odd ? b : a;
    green[x] = (red_is_odd ? a + d : b + c) / 2;
    blue[x] = red_is_odd ? c : d;
  }
}

void ReadColors(MosaicRows& rows, const Mosaic& mosaic, const DevelopWindow& window, int row, ColorRow& rgb) {
  const int count = static_cast<int>(rgb[0].size());
  const auto at = [&](int y) { return rows.Get(y) + window.x; };
  if (window.one_pixel_per_tile) {
    const int y = window.y + 2 * row;
    return JoinTiles(at(y + mosaic.red_y), at(y + 1 - mosaic.red_y), mosaic.red_x == 1, count, rgb[0].data(),
                     rgb[1].data(), rgb[2].data());
  }
  const int y = window.y + row;
  const bool has_red = y % 2 == mosaic.red_y;
  Demosaic(at(y - 1), at(y), at(y + 1), has_red ? mosaic.red_x : 1 - mosaic.red_x, count, rgb[has_red ? 0 : 2].data(),
           rgb[1].data(), rgb[has_red ? 2 : 0].data());
}

// Where a position lies among the centres of `cells` cells, with kCellFractionBits.
int32_t CellPosition(int position, int size, int cells) {
  const int64_t from_edge = (int64_t{2 * position + 1} * cells << kCellFractionBits) / (2 * size);
  return std::clamp<int64_t>(from_edge - (1 << (kCellFractionBits - 1)), 0, (cells - 1) << kCellFractionBits);
}

int32_t Between(const int32_t* values, int step, int32_t cell_position) {
  const int32_t* const lower = values + (cell_position >> kCellFractionBits) * step;
  const int32_t fraction = cell_position & ((1 << kCellFractionBits) - 1);
  return fraction == 0 ? lower[0] : lower[0] + ((lower[step] - lower[0]) * fraction >> kCellFractionBits);
}

void FindGains(const ToneGrid& grid, int32_t row_position, const std::vector<int32_t>& column_positions, Row& gains) {
  std::vector<int32_t> at_columns(grid.columns);
  for (int x = 0; x < grid.columns; ++x) at_columns[x] = Between(&grid.gains[x], grid.columns, row_position);
  for (size_t x = 0; x < gains.size(); ++x) {
    gains[x] = std::clamp(Between(at_columns.data(), 1, column_positions[x]), 0, int{UINT16_MAX});
  }
}

WIDEST_VECTORS void ApplyGains(const uint16_t* __restrict gains, int count, uint16_t* __restrict values) {
  for (int x = 0; x < count; ++x) {
    const int32_t value = (values[x] - kBlack) * gains[x] >> ToneGrid::kFractionBits;
    values[x] = std::clamp(value, -kBlack, kWhite) + kBlack;
  }
}

WIDEST_VECTORS void ApplyMatrix(const ColorMatrix& matrix, int black, int count, uint16_t* __restrict first,
                                uint16_t* __restrict second, uint16_t* __restrict third) {
  const auto [m, offsets, bits] = matrix;
  const int32_t half = 1 << (bits - 1);
  for (int x = 0; x < count; ++x) {
    const int32_t a = first[x] - black, b = second[x] - black, c = third[x] - black;
    first[x] = Clamp(((m[0] * a + m[1] * b + m[2] * c + half) >> bits) + offsets[0]);
    second[x] = Clamp(((m[3] * a + m[4] * b + m[5] * c + half) >> bits) + offsets[1]);
    third[x] = Clamp(((m[6] * a + m[7] * b + m[8] * c + half) >> bits) + offsets[2]);
  }
}

void ApplySteps(const DevelopSteps& steps, const Row& gains, ColorRow& colors) {
  const int count = static_cast<int>(colors[0].size());
  if (steps.tone) {
    for (Row& channel : colors) ApplyGains(gains.data(), count, channel.data());
  }
  if (steps.color) {
    ApplyMatrix(*steps.color, kBlack, count, colors[0].data(), colors[1].data(), colors[2].data());
  } else {
    for (Row& channel : colors) {
      for (uint16_t& value : channel) value = Clamp(value - kBlack);
    }
  }
  for (int channel = 0; steps.gamma != nullptr && channel < 3; ++channel) {
    const uint16_t* const table = (*steps.gamma)[channel].data();
    for (uint16_t& value : colors[channel]) value = table[value];
  }
  if (steps.to_yuv)
    ApplyMatrix(*steps.to_yuv, /*black=*/0, count, colors[0].data(), colors[1].data(), colors[2].data());
}

WIDEST_VECTORS void StoreLuma(const uint16_t* __restrict luma, int count, uint16_t* __restrict to) {
  for (int x = 0; x < count; ++x) to[x] = std::min<uint16_t>(luma[x] + 8, kWhite) >> 4;
}

WIDEST_VECTORS void StoreChroma(const uint16_t* __restrict upper_u, const uint16_t* __restrict lower_u,
                                const uint16_t* __restrict upper_v, const uint16_t* __restrict lower_v, int count,
                                uint16_t* __restrict to) {
  for (int x = 0; x < count; x += 2) {
    to[x] = std::min((upper_u[x] + upper_u[x + 1] + lower_u[x] + lower_u[x + 1] + 32) >> 6, 1023);
    to[x + 1] = std::min((upper_v[x] + upper_v[x + 1] + lower_v[x] + lower_v[x + 1] + 32) >> 6, 1023);
  }
}

WIDEST_VECTORS void MeanOfThreeRows(const uint16_t* __restrict above, const uint16_t* __restrict row,
                                    const uint16_t* __restrict below, int count, uint16_t* __restrict means) {
  for (int x = 0; x < count; ++x) means[x] = static_cast<uint16_t>(above[x] + 2 * row[x] + below[x] + 2) >> 2;
}

// The upper 16 bits, for which processors have an instruction of their own.
int16_t MultiplyHigh(int16_t a, int16_t b) { return a * b >> 16; }

// Compares pixels two apart, or the pattern that the mosaic leaves would be sharpened most.
constexpr int kSharpenedDistance = 2;

// `means` are those of three rows. The outermost pixels stay as they are.
WIDEST_VECTORS void Sharpen(const Sharpening& sharpening, const uint16_t* __restrict row,
                            const uint16_t* __restrict means, int count, uint16_t* __restrict to) {
  static_assert(kDevelopedLevels == 1 << 14 && Sharpening::kGainBits == 13);
  const int16_t dark = sharpening.dark_gain, twice_rise = 2 * (sharpening.bright_gain - sharpening.dark_gain);
  const int16_t threshold = sharpening.threshold, half_limit = sharpening.limit / 2;
  constexpr int kDistance = kSharpenedDistance;
  std::copy_n(row, count, to);
  for (int x = kDistance; x < count - kDistance; ++x) {
    const int16_t here = row[x];
    const int16_t around = static_cast<uint16_t>(means[x - kDistance] + 2 * means[x] + means[x + kDistance] + 2) >> 2;
    const int16_t difference = here - around;
    const int16_t detail = difference - std::clamp<int16_t>(difference, -threshold, threshold);
    const int16_t gain = dark + MultiplyHigh(twice_rise, 2 * here);
    const int16_t half = std::clamp<int16_t>(MultiplyHigh(2 * detail, 2 * gain), -half_limit, half_limit);
    to[x] = std::clamp<int16_t>(here + 2 * half, 0, kWhite);
  }
}

// The developed rows of a window, and up to `beside` before and after it. Each is made when it is first asked for; the
// latest are kept.
class DevelopedRows {
 public:
  DevelopedRows(const Mosaic& mosaic, const DevelopWindow& window, const DevelopSteps& steps, int width, int beside)
      : mosaic_(mosaic),
        window_(window),
        steps_(steps),
        beside_(beside),
        mosaic_rows_(mosaic, steps.noise),
        rows_(2 + 2 * beside, {Row(width), Row(width), Row(width)}),
        held_(rows_.size(), kNone) {
    for (int x = 0; steps.tone && x < width; ++x) {
      column_positions_.push_back(CellPosition(window.x + x * Step(), mosaic.width, steps.tone->columns));
    }
    gains_.resize(column_positions_.size());
  }

  const ColorRow& Get(int row) {
    const size_t slot = (row + beside_) % rows_.size();
    if (std::exchange(held_[slot], row) == row) return rows_[slot];
    if (const int pair = row & ~1; steps_.tone && std::exchange(pair_of_gains_, pair) != pair) {
      const int32_t position = CellPosition(window_.y + pair * Step(), mosaic_.height, steps_.tone->rows);
      FindGains(*steps_.tone, position, column_positions_, gains_);
    }
    ReadColors(mosaic_rows_, mosaic_, window_, row, rows_[slot]);
    ApplySteps(steps_, gains_, rows_[slot]);
    return rows_[slot];
  }

 private:
  static constexpr int kNone = INT_MIN;

  int Step() const { return window_.one_pixel_per_tile ? 2 : 1; }

  const Mosaic& mosaic_;
  const DevelopWindow& window_;
  const DevelopSteps& steps_;
  const int beside_;
  MosaicRows mosaic_rows_;
  std::vector<int32_t> column_positions_;
  int pair_of_gains_ = kNone;
  Row gains_;
  std::vector<ColorRow> rows_;
  std::vector<int> held_;
};

}  // namespace

void DevelopRows(const Mosaic& mosaic, const DevelopWindow& window, const DevelopSteps& steps, int first_row,
                 int end_row, const YuvRows<uint16_t>& to) {
  const size_t width = to.width;
  const int beside = steps.sharpening && steps.to_yuv ? kSharpenedDistance : 0;
  DevelopedRows rows(mosaic, window, steps, to.width, beside);
  for (int row = first_row - beside; row < first_row + beside; ++row) rows.Get(row);  // in order costs least
  Row means(beside > 0 ? width : 0), sharpened(means.size());
  for (int row = first_row; row < end_row; ++row) {
    const uint16_t* luma = nullptr;
    if (beside > 0) {
      const uint16_t* const below = rows.Get(row + beside)[0].data();
      luma = rows.Get(row)[0].data();
      MeanOfThreeRows(rows.Get(row - beside)[0].data(), luma, below, to.width, means.data());
      Sharpen(*steps.sharpening, luma, means.data(), to.width, sharpened.data());
      luma = sharpened.data();
    } else {
      luma = rows.Get(row)[0].data();
    }
    StoreLuma(luma, to.width, to.y + row * width);
    if (row % 2 == 0) continue;
    const ColorRow &upper = rows.Get(row - 1), &lower = rows.Get(row);
    StoreChroma(upper[1].data(), lower[1].data(), upper[2].data(), lower[2].data(), to.width, to.uv + row / 2 * width);
  }
}

}  // namespace imaging_driver
