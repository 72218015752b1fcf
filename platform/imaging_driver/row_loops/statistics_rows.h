// The statistics engine's work on pixels. It sees a Bayer image as tiles of 2 x 2 pixels, with samples of 15 bits and a
// sign, since half of a dark area's noise lies below black. Only sums and means of colours count that.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace imaging_driver {

using Tile = std::array<int16_t, 4>;  // r, gr, gb, b
inline constexpr int kTileFullScale = 32767;

// Holds every tile, or every second one each way.
class TileImage {
 public:
  // Lies in `memory`, which grows as needed: new pages for every frame would cost as much as the work.
  TileImage(int width, int height, bool halved, std::vector<Tile>& memory);

  int width() const { return width_; }  // in tiles, whether held or not
  int height() const { return height_; }
  int shift() const { return shift_; }
  int held_width() const { return (width_ + shift_) >> shift_; }
  int held_height() const { return (height_ + shift_) >> shift_; }
  // Ends with a copy of its last tile.
  Tile* HeldRow(int held_y) const { return &tiles_[static_cast<size_t>(held_y) * (held_width() + 1)]; }

 private:
  int width_;
  int height_;
  int shift_;
  Tile* tiles_;
};

// In tiles. What lies outside the image counts like what lies inside.
struct TileArea {
  int left = 0;
  int top = 0;
  int width = 0;
  int height = 0;
};

// Gains between the nodes are bilinear.
struct ShadingGrid {
  static constexpr int kColumns = 33;
  static constexpr int kRows = 25;

  TileArea first_cell;  // may begin left of and above the image
  std::array<std::array<std::array<float, 4>, kColumns>, kRows> gains;
};

// sample = (pixel x scale - offset) x gain x shading
struct TileCorrections {
  int bayer_type = 0;  // where the red pixel lies in a tile, in raster order
  float scale = 1;
  std::array<float, 4> offsets = {};
  std::array<float, 4> gains = {1, 1, 1, 1};
  const ShadingGrid* shading = nullptr;
};

void CorrectTileRows(const uint16_t* pixels, int pixels_per_row, const TileCorrections& corrections, int first_held_row,
                     int end_held_row, TileImage& image);

// The next four look at every second tile each way (the histograms at every fourth), and scale their results to the
// whole area.

enum SampleLevel { kNormalLevel, kDarkLevel, kSaturatedLevel, kNumSampleLevels };
struct Thresholds {
  int dark = 0;       // what lies below is dark
  int saturated = 0;  // what lies above is saturated
};
struct CellSums {
  std::array<std::array<uint32_t, 4>, kNumSampleLevels> sums = {};
  std::array<std::array<uint16_t, 4>, kNumSampleLevels> counts = {};
  std::array<uint32_t, 2> luma_steps = {};  // downwards and to the right; only of whole tiles
};
CellSums SumSamples(const TileImage& image, const TileArea& area, Thresholds thresholds);
// A tile has the level of its highest sample if that is saturated, or else of its lowest.
CellSums SumWholeTiles(const TileImage& image, const TileArea& area, Thresholds thresholds);

using Histograms = std::array<std::array<uint32_t, 512>, 4>;  // red, green, blue, luma
void CountLevels(const TileImage& image, const TileArea& area, int bins_log2, Histograms& histograms);

uint64_t SumLuma(const TileImage& image, const TileArea& area);

// The steps in luma to the tile 1 and 4 to the right, then 1 and 4 below, over every tile of an image that holds all.
std::array<uint64_t, 4> SumContrast(const TileImage& image, const TileArea& area);

// A picture of `width` x `height` pixels, each the mean of the tiles that it covers.
struct ScaledView {
  const TileImage* image = nullptr;
  TileArea area;
  int width = 0;
  int height = 0;
  std::array<float, 4> gains = {1, 1, 1, 1};
};

// Three planes without gaps, linear.
void ScaleRgbRows(const ScaledView& view, int first_row, int end_row, uint16_t* planes);

struct TileColorMatrix {
  std::array<float, 9> rows = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  std::array<float, 3> offsets = {};
};
struct ScaledYuvPlanes {
  uint8_t* luma = nullptr;
  int luma_stride = 0;
  uint8_t* chroma = nullptr;  // Cr first; may be null
  int chroma_stride = 0;
  int chroma_row_shift = 1;  // 0 for 4:2:2
};
// Through the matrix and the sRGB curve to full-range BT.601.
void ScaleYuvRows(const ScaledView& view, const TileColorMatrix& matrix, int first_row, int end_row,
                  const ScaledYuvPlanes& planes);

// 0 to 255.
uint8_t EncodeSrgbSample(int sample);

}  // namespace imaging_driver
