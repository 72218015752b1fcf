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
int Luma(const Tile& tile) { return (tile[0] + tile[1] + tile[2] + tile[3]) >> 2; }

const Tile* RowAt(const TileImage& image, int y) {
  return image.HeldRow(std::min(y, image.height() - 1) >> image.shift());
}
int ColumnAt(const TileImage& image, int x) { return std::min(x, image.width() - 1) >> image.shift(); }

// Calls visit(tile, x, y) for every second tile each way. Answers how many tiles each of them stands for.
double ForEachSample(const TileImage& image, const TileArea& area, auto visit) {
  if (area.width <= 0 || area.height <= 0) return 0;
  for (int y = area.top; y < area.top + area.height; y += 2) {
    const Tile* const row = RowAt(image, y);
    for (int x = area.left; x < area.left + area.width; x += 2) visit(row[ColumnAt(image, x)], x, y);
  }
  return 1.0 * area.width * area.height / ((area.width + 1) / 2 * ((area.height + 1) / 2));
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
void ForEachScaledPixel(const ScaledView& view, int first_row, int end_row, auto visit) {
  const TileImage& image = *view.image;
  const auto columns = FindBoxes(view.area.left, view.area.width, view.width, image.shift(), image.held_width());
  const auto rows = FindBoxes(view.area.top, view.area.height, view.height, image.shift(), image.held_height());
  const Four gains = ToFour(view.gains);
  for (int y = first_row; y < end_row; ++y) {
    const auto [top, bottom] = rows[y];
    for (int x = 0; x < view.width; ++x) {
      const auto [left, right] = columns[x];
      FourInts sum = {};
      for (int row = top; row < bottom; ++row) {
        for (int column = left; column < right; ++column) sum += Widen(image.HeldRow(row)[column]);
      }
      const Four mean =
          __builtin_convertvector(sum, Four) * gains / static_cast<float>((right - left) * (bottom - top));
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

TileImage::TileImage(int width, int height, bool halved)
    : width_(width),
      height_(height),
      shift_(halved),
      tiles_(std::make_unique_for_overwrite<Tile[]>(static_cast<size_t>(held_width()) * held_height())) {}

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

CellSums SumSamples(const TileImage& image, const TileArea& area, Thresholds thresholds) {
  LevelSums levels;
  const double weight = ForEachSample(image, area, [&](const Tile& tile, int, int) {
    const FourInts samples = Widen(tile);
    levels.Add(samples, samples<thresholds.dark, samples> thresholds.saturated);
  });
  return levels.Scale(weight);
}

CellSums SumWholeTiles(const TileImage& image, const TileArea& area, Thresholds thresholds) {
  const int next = 1 << image.shift();
  LevelSums levels;
  std::array<int64_t, 2> steps = {};
  const double weight = ForEachSample(image, area, [&](const Tile& tile, int x, int y) {
    const int lowest = std::min(std::min(tile[0], tile[1]), std::min(tile[2], tile[3]));
    const int highest = std::max(std::max(tile[0], tile[1]), std::max(tile[2], tile[3]));
    levels.Add(Widen(tile), FourInts{} - (lowest < thresholds.dark), FourInts{} - (highest > thresholds.saturated));
    steps[0] += std::abs(Luma(RowAt(image, y + next)[ColumnAt(image, x)]) - Luma(tile));
    steps[1] += std::abs(Luma(RowAt(image, y)[ColumnAt(image, x + next)]) - Luma(tile));
  });
  CellSums cell = levels.Scale(weight);
  for (size_t i = 0; i < steps.size(); ++i) cell.luma_steps[i] = steps[i] * weight / next;
  return cell;
}

void CountLevels(const TileImage& image, const TileArea& area, int bins_log2, Histograms& histograms) {
  const int shift = 15 - std::min(bins_log2, 9);
  histograms = {};
  const double weight = ForEachSample(image, area, [&](const Tile& tile, int, int) {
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
  const double weight = ForEachSample(image, area, [&](const Tile& tile, int, int) { sum += Luma(tile); });
  return std::llround(sum * weight);
}

std::array<uint64_t, 4> SumContrast(const TileImage& image, const TileArea& area) {
  constexpr int kFar = 4;
  std::array<uint64_t, 4> sums = {};
  for (int y = area.top; y < area.top + area.height; ++y) {
    const Tile* const row = RowAt(image, y);
    const Tile* const next_row = RowAt(image, y + 1);
    const Tile* const far_row = RowAt(image, y + kFar);
    for (int x = area.left; x < area.left + area.width; ++x) {
      const int column = ColumnAt(image, x);
      const int luma = Luma(row[column]);
      sums[0] += std::abs(Luma(row[ColumnAt(image, x + 1)]) - luma);
      sums[1] += std::abs(Luma(row[ColumnAt(image, x + kFar)]) - luma);
      sums[2] += std::abs(Luma(next_row[column]) - luma);
      sums[3] += std::abs(Luma(far_row[column]) - luma);
    }
  }
  return sums;
}

void ScaleRgbRows(const ScaledView& view, int first_row, int end_row, uint16_t* planes) {
  ForEachScaledPixel(view, first_row, end_row, [&](int x, int y, const Rgb& rgb) {
    for (int color = 0; color < 3; ++color) planes[(color * view.height + y) * view.width + x] = rgb[color] + 0.5f;
  });
}

void ScaleYuvRows(const ScaledView& view, const ColorMatrix& matrix, int first_row, int end_row,
                  const YuvPlanes& planes) {
  const auto& curve = SrgbCurve();
  ForEachScaledPixel(view, first_row, end_row, [&](int x, int y, const Rgb& rgb) {
    const auto encode = [&](int color) -> int {
      const float* const row = &matrix.rows[3 * color];
      const float linear = row[0] * rgb[0] + row[1] * rgb[1] + row[2] * rgb[2] + matrix.offsets[color];
      return curve[std::clamp(static_cast<int>(linear), 0, kTileFullScale) >> kCurveShift];
    };
    const int red = encode(0), green = encode(1), blue = encode(2);
    planes.luma[y * planes.luma_stride + x] = (77 * red + 150 * green + 29 * blue + 128) >> 8;
    if (planes.chroma == nullptr || x % 2 != 0 || (y & planes.chroma_row_shift) != 0) return;
    uint8_t* const pair = &planes.chroma[(y >> planes.chroma_row_shift) * planes.chroma_stride + x];
    pair[0] = 128 + ((128 * red - 107 * green - 21 * blue + 127) >> 8);
    pair[1] = 128 + ((128 * blue - 43 * red - 85 * green + 127) >> 8);
  });
}

uint8_t EncodeSrgbSample(int sample) { return SrgbCurve()[std::clamp(sample, 0, kTileFullScale) >> kCurveShift]; }

}  // namespace imaging_driver
