// The image pipe's work on rows: from a white-balanced mosaic to YUV. Values have 14 bits and are clamped after each
// step; ahead of the colour matrix they may lie below black.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/imaging_driver/row_loops/raw_rows.h"
#include "platform/imaging_driver/row_loops/yuv_rows.h"

namespace imaging_driver {

inline constexpr int kDevelopedLevels = 1 << 14;

struct Mosaic {
  enum class Packing { k16Bit, kRaw10, kRaw12 };  // those of 16 bits are signed

  const std::byte* data = nullptr;
  size_t stride = 0;  // bytes
  Packing packing = Packing::k16Bit;
  int width = 0;  // a multiple of 4
  int height = 0;
  int red_x = 0;  // within a tile of 2 x 2
  int red_y = 0;
};

// Gains at the centres of equal cells that cover the mosaic, row by row.
struct ToneGrid {
  static constexpr int kFractionBits = 10;

  int columns = 0;
  int rows = 0;
  std::vector<int32_t> gains;
};

struct ColorMatrix {
  std::array<int32_t, 9> coefficients{};  // a row for each output
  std::array<int32_t, 3> offsets{};
  int fraction_bits = 0;
};

using GammaTables = std::array<std::array<uint16_t, kDevelopedLevels>, 3>;

// Draws each pixel of the mosaic to the mean of its neighbours of the same colour, of which none counts as further away
// than its threshold. The second pass goes further afield, for what the first has left.
struct NoiseFilter {
  static constexpr int kStepBits = 5;
  static constexpr int kSteps = (1 << 16) >> kStepBits;
  static constexpr int kMostThreshold = 4095;

  int passes = 0;          // at most 2
  float second_share = 0;  // of the thresholds, in the second pass
  // Where the falloff of the lens was corrected, the noise has risen too: by 1 + `shading` x radius^2, with the radius
  // in widths of the mosaic.
  float shading = 0;
  // By the value around the pixel, above -kMostBelowBlack. The same for all colours, or grey texture would get some.
  std::array<uint16_t, kSteps> thresholds{};
  int end_step = 0;  // from there on there are none
};

// Adds to the luma what tells it from its surroundings.
struct Sharpening {
  static constexpr int kGainBits = 13;

  // So much of it in black and in white, less than 2; in between in proportion.
  int dark_gain = 0;
  int bright_gain = 0;
  int threshold = 0;  // smaller differences are taken for noise
  int limit = 0;      // of what is added, or edges would get a rim
};

// In the order of the steps. An absent one passes its input on.
struct DevelopSteps {
  const NoiseFilter* noise = nullptr;
  std::optional<ToneGrid> tone;
  std::optional<ColorMatrix> color;
  const GammaTables* gamma = nullptr;
  std::optional<ColorMatrix> to_yuv;
  std::optional<Sharpening> sharpening;  // of YUV only
};

// Which part of the mosaic is developed: it starts at an even position and is as large as the target, or twice as large
// when each tile gives one pixel.
struct DevelopWindow {
  int x = 0;
  int y = 0;
  bool one_pixel_per_tile = false;
};

// Rows count in the target and are even.
void DevelopRows(const Mosaic& mosaic, const DevelopWindow& window, const DevelopSteps& steps, int first_row,
                 int end_row, const YuvRows<uint16_t>& to);

}  // namespace imaging_driver
