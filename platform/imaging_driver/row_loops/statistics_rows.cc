#include "platform/imaging_driver/row_loops/statistics_rows.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "platform/imaging_driver/row_loops/widest_vectors.h"

namespace imaging_driver {
namespace {

using Four = float __attribute__((vector_size(16)));
using FourInts = int32_t __attribute__((vector_size(16)));
using FourSamples = uint16_t __attribute__((vector_size(8)));
using Rgb = std::array<float, 3>;

constexpr int kCurveShift = 3;

Four ToFour(const std::array<float, 4>& values) { return Four{values[0], values[1], values[2], values[3]}; }
FourInts Widen(const Tile& tile) { return __builtin_convertvector(__builtin_bit_cast(FourSamples, tile), FourInts); }
// Of a mask: all of it where any holds.
FourInts Any(FourInts mask) {
  mask |= __builtin_shufflevector(mask, mask, 2, 3, 0, 1);
  return mask | __builtin_shufflevector(mask, mask, 1, 0, 3, 2);
}
// Adds the samples in pairs, as halves of one word, so that loops over tiles become vectors.
int Luma(const Tile& tile) {
  constexpr uint64_t kEvenSamples = 0x0000FFFF'0000FFFF;
  const auto samples = __builtin_bit_cast(uint64_t, tile);
  const uint64_t pairs = (samples & kEvenSamples) + (samples >> 16 & kEvenSamples);
  return static_cast<uint32_t>(pairs + (pairs >> 32)) >> 2;
}

const Tile* RowAt(const TileImage& image, int y) {
  return image.HeldRow(std::min(y, image.height() - 1) >> image.shift());
}

// The part of an area inside the image; at least one tile.
TileArea Clip(const TileImage& image, const TileArea& area) {
  const int left = std::min(area.left, image.width() - 1);
  const int top = std::min(area.top, image.height() - 1);
  return {left, top, std::clamp(area.width, 1, image.width() - left), std::clamp(area.height, 1, image.height() - top)};
}

// Calls visit(row, next_row, column) for tiles `step` apart, an even number. Answers how many each of them stands for.
[[gnu::always_inline]] inline double ForEachSample(const TileImage& image, const TileArea& area, int step, auto visit) {
  if (area.width <= 0 || area.height <= 0) return 0;
  const TileArea inside = Clip(image, area);
  const int shift = image.shift();
  const int columns = (inside.width + step - 1) / step;
  const int rows = (inside.height + step - 1) / step;
  for (int y = inside.top; y < inside.top + inside.height; y += step) {
    const Tile* const row = RowAt(image, y);
    const Tile* const next_row = RowAt(image, y + (1 << shift));
    for (int i = 0, column = inside.left >> shift; i < columns; ++i, column += step >> shift)
      visit(row, next_row, column);
  }
  return 1.0 * area.width * area.height / (columns * rows);
}

struct LevelSums {
  // The masks are -1 where they hold.
  void Add(FourInts samples, FourInts dark, FourInts saturated) {
    const FourInts masks[] = {~(dark | saturated), dark & ~saturated, saturated};
    for (int level = 0; level < kNumSampleLevels; ++level) {
      sums[level] += samples & masks[level];
      counts[level] -= masks[level];
    }
  }

  // Each mean stays what it was.
  CellSums Scale(double weight) const {
    CellSums cell;
    for (int level = 0; level < kNumSampleLevels; ++level) {
      for (int k = 0; k < 4; ++k) {
        if (counts[level][k] == 0) continue;
        cell.counts[level][k] = std::lround(counts[level][k] * weight);
        cell.sums[level][k] = int64_t{sums[level][k]} * cell.counts[level][k] / counts[level][k];
      }
    }
    return cell;
  }

  FourInts sums[kNumSampleLevels] = {};
  FourInts counts[kNumSampleLevels] = {};
};

// The cell of a position along one axis of the shading grid, and how far into it that lies.
std::pair<int, float> LocateInGrid(int position, int origin, int cell_size, int cells) {
  const float place = std::clamp(static_cast<float>(position - origin) / cell_size, 0.0f, static_cast<float>(cells));
  const int cell = std::min(static_cast<int>(place), cells - 1);
  return {cell, place - cell};
}

// The held columns or rows under each position of a scaled picture: never none.
std::vector<std::pair<int, int>> FindBoxes(int start, int length, int size, int shift, int held) {
  std::vector<std::pair<int, int>> boxes(size);
  const auto edge = [&](int i) {
    return static_cast<int>(std::lround(std::ldexp(start + 1.0 * i * length / size, -shift)));
  };
  for (int i = 0; i < size; ++i) {
    const int first = std::clamp(edge(i), 0, held - 1);
    boxes[i] = {first, std::clamp(edge(i + 1), first + 1, held)};
  }
  return boxes;
}

// Calls visit(x, y, rgb) for each pixel of the rows.
[[gnu::always_inline]] inline void ForEachScaledPixel(const ScaledView& view, int first_row, int end_row, auto visit) {
  const TileImage& image = *view.image;
  const auto columns = FindBoxes(view.area.left, view.area.width, view.width, image.shift(), image.held_width());
  const auto rows = FindBoxes(view.area.top, view.area.height, view.height, image.shift(), image.held_height());
  const Four gains = ToFour(view.gains);
  const int step = (view.area.width >> image.shift()) >= 4 * view.width ? 2 : 1;  // within a large box
  for (int y = first_row; y < end_row; ++y) {
    const auto [top, bottom] = rows[y];
    for (int x = 0; x < view.width; ++x) {
      const auto [left, right] = columns[x];
      FourInts sum = {};
      float count = 0;
      for (int row = top; row < bottom; row += step) {
        const Tile* const tiles = image.HeldRow(row);
        for (int column = left; column < right; column += step, ++count) sum += Widen(tiles[column]);
      }
      const Four mean = __builtin_convertvector(sum, Four) * gains / count;
      const Four limited = __builtin_elementwise_min(mean, Four{} + kTileFullScale);
      visit(x, y, Rgb{limited[0], (limited[1] + limited[2]) / 2, limited[3]});
    }
  }
}

const auto& SrgbCurve() {
  static const auto kCurve = [] {
    std::array<uint8_t, (kTileFullScale >> kCurveShift) + 1> curve;
    for (size_t i = 0; i < curve.size(); ++i) {
      const double linear = 1.0 * i / (curve.size() - 1);
      curve[i] = std::lround(255 * (linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055));
    }
    return curve;
  }();
  return kCurve;
}

}  // namespace

TileImage::TileImage(int width, int height, bool halved, std::vector<Tile>& memory)
    : width_(width), height_(height), shift_(halved) {
  memory.resize(std::max(memory.size(), static_cast<size_t>(held_width()) * held_height()));
  tiles_ = memory.data();
}

ROW_LOOP void CorrectTileRows(const uint16_t* pixels, int pixels_per_row, const TileCorrections& corrections,
                              int first_held_row, int end_held_row, TileImage& image) {
  const ShadingGrid* const shading = corrections.shading;
  const int width = image.held_width();
  const int shift = image.shift();
  std::vector<std::pair<int, float>> columns(width);
  for (int x = 0; shading != nullptr && x < width; ++x)
    columns[x] =
        LocateInGrid(x << shift, shading->first_cell.left, shading->first_cell.width, ShadingGrid::kColumns - 1);
  int places[4];
  for (int k = 0; k < 4; ++k)
    places[k] = ((k ^ corrections.bayer_type) >> 1) * pixels_per_row + ((k ^ corrections.bayer_type) & 1);
  const Four offsets = ToFour(corrections.offsets);
  const float scale = corrections.scale;

  std::array<Four, ShadingGrid::kColumns> gains;
  for (int y = first_held_row; y < end_held_row; ++y) {
    gains.fill(ToFour(corrections.gains));
    if (shading != nullptr) {
      const auto [row, down] =
          LocateInGrid(y << shift, shading->first_cell.top, shading->first_cell.height, ShadingGrid::kRows - 1);
      for (size_t i = 0; i < gains.size(); ++i)
        gains[i] *= ToFour(shading->gains[row][i]) * (1 - down) + ToFour(shading->gains[row + 1][i]) * down;
    }
    const uint16_t* from = pixels + static_cast<size_t>(2 * (y << shift)) * pixels_per_row;
    Tile* const to = image.HeldRow(y);
    for (int x = 0; x < width; ++x, from += 2 << shift) {
      const auto [cell, across] = columns[x];
      const FourInts raw = {from[places[0]], from[places[1]], from[places[2]], from[places[3]]};
      const Four gain = gains[cell] + (gains[cell + 1] - gains[cell]) * across;
      const Four value = (__builtin_convertvector(raw, Four) * scale - offsets) * gain + 0.5f;
      const Four limited = __builtin_elementwise_min(__builtin_elementwise_max(value, Four{}), Four{} + kTileFullScale);
      to[x] =
          __builtin_bit_cast(Tile, __builtin_convertvector(__builtin_convertvector(limited, FourInts), FourSamples));
    }
  }
}

ROW_LOOP CellSums SumSamples(const TileImage& image, const TileArea& area, Thresholds thresholds) {
  LevelSums levels;
  const double weight = ForEachSample(image, area, 2, [&](const Tile* row, const Tile*, int column) {
    const FourInts samples = Widen(row[column]);
    levels.Add(samples, samples<thresholds.dark, samples> thresholds.saturated);
  });
  return levels.Scale(weight);
}

ROW_LOOP CellSums SumWholeTiles(const TileImage& image, const TileArea& area, Thresholds thresholds) {
  const int last_column = image.held_width() - 1;
  LevelSums levels;
  std::array<int64_t, 2> steps = {};
  const double weight = ForEachSample(image, area, 2, [&](const Tile* row, const Tile* next_row, int column) {
    const FourInts samples = Widen(row[column]);
    levels.Add(samples, Any(samples < thresholds.dark), Any(samples > thresholds.saturated));
    const int luma = Luma(row[column]);
    steps[0] += std::abs(Luma(next_row[column]) - luma);
    steps[1] += std::abs(Luma(row[std::min(column + 1, last_column)]) - luma);
  });
  CellSums cell = levels.Scale(weight);
  for (size_t i = 0; i < steps.size(); ++i) cell.luma_steps[i] = steps[i] * weight / (1 << image.shift());
  return cell;
}

void CountLevels(const TileImage& image, const TileArea& area, int bins_log2, Histograms& histograms) {
  const int shift = 15 - std::min(bins_log2, 9);
  histograms = {};
  const double weight = ForEachSample(image, area, 4, [&](const Tile* row, const Tile*, int column) {
    const Tile& tile = row[column];
    ++histograms[0][tile[0] >> shift];
    ++histograms[1][(tile[1] + tile[2]) / 2 >> shift];
    ++histograms[2][tile[3] >> shift];
    ++histograms[3][Luma(tile) >> shift];
  });
  for (auto& histogram : histograms) {
    for (uint32_t& count : histogram) count = std::lround(count * weight);
  }
}

uint64_t SumLuma(const TileImage& image, const TileArea& area) {
  uint64_t sum = 0;
  const double weight =
      ForEachSample(image, area, 2, [&](const Tile* row, const Tile*, int column) { sum += Luma(row[column]); });
  return sum * weight + 0.5;
}

ROW_LOOP std::array<uint64_t, 4> SumContrast(const TileImage& image, const TileArea& area) {
  constexpr int kFar = 4;
  std::array<uint64_t, 4> sums = {};
  if (area.width <= 0 || area.height <= 0) return sums;
  const TileArea inside = Clip(image, area);
  const int stride = inside.width + kFar;
  const int held = std::min(stride, image.width() - inside.left);
  std::vector<int16_t> lumas(static_cast<size_t>(stride) * (inside.height + kFar));
  for (int y = 0; y < inside.height + kFar; ++y) {
    const Tile* const from = RowAt(image, inside.top + y) + inside.left;
    int16_t* const to = &lumas[y * stride];
    for (int x = 0; x < held; ++x) to[x] = Luma(from[x]);
    std::fill(to + held, to + stride, to[held - 1]);
  }
  const int distances[] = {1, kFar, stride, kFar * stride};
  for (int y = 0; y < inside.height; ++y) {
    const int16_t* const row = &lumas[y * stride];
    for (size_t i = 0; i < sums.size(); ++i) {
      uint32_t sum = 0;
      for (int x = 0; x < inside.width; ++x) sum += std::abs(row[x + distances[i]] - row[x]);
      sums[i] += sum;
    }
  }
  return sums;
}

void ScaleRgbRows(const ScaledView& view, int first_row, int end_row, uint16_t* planes) {
  ForEachScaledPixel(view, first_row, end_row, [&](int x, int y, const Rgb& rgb) {
    for (int color = 0; color < 3; ++color) planes[(color * view.height + y) * view.width + x] = rgb[color] + 0.5f;
  });
}

ROW_LOOP void ScaleYuvRows(const ScaledView& view, const TileColorMatrix& matrix, int first_row, int end_row,
                           const ScaledYuvPlanes& planes) {
  const auto& curve = SrgbCurve();
  const auto& rows = matrix.rows;
  const Four columns[] = {{rows[0], rows[3], rows[6]}, {rows[1], rows[4], rows[7]}, {rows[2], rows[5], rows[8]}};
  const Four offsets = {matrix.offsets[0], matrix.offsets[1], matrix.offsets[2]};
  ForEachScaledPixel(view, first_row, end_row, [&](int x, int y, const Rgb& rgb) __attribute__((always_inline)) {
    const Four linear = columns[0] * rgb[0] + columns[1] * rgb[1] + columns[2] * rgb[2] + offsets;
    const Four limited = __builtin_elementwise_min(__builtin_elementwise_max(linear, Four{}), Four{} + kTileFullScale);
    const FourInts places = __builtin_convertvector(limited, FourInts) >> kCurveShift;
    const int red = curve[places[0]], green = curve[places[1]], blue = curve[places[2]];
    planes.luma[y * planes.luma_stride + x] = (77 * red + 150 * green + 29 * blue + 128) >> 8;
    if (planes.chroma == nullptr || x % 2 != 0 || (y & planes.chroma_row_shift) != 0) return;
    uint8_t* const pair = &planes.chroma[(y >> planes.chroma_row_shift) * planes.chroma_stride + x];
    pair[0] = 128 + ((128 * red - 107 * green - 21 * blue + 127) >> 8);
    pair[1] = 128 + ((128 * blue - 43 * red - 85 * green + 127) >> 8);
  });
}

uint8_t EncodeSrgbSample(int sample) { return SrgbCurve()[std::clamp(sample, 0, kTileFullScale) >> kCurveShift]; }

}  // namespace imaging_driver
