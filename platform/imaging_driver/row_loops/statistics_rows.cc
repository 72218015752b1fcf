/*
 * Turns raw Bayer pixels into rows of corrected four-sample tiles, then measures those tiles or
 * scales them to pictures. CorrectTileRows has to fill the held rows before the other functions
 * read them. Most sums over an area go through ForEachGroup, which hands up to four tiles at a
 * time to a callback and answers the weight that carries a sampled result over to the whole area.
 * Scaled pictures come from ForEachScaledRow, which averages boxes of tiles and passes on one row
 * of colours at a time. Only the table of the sRGB curve is kept between calls.
 */
#include "platform/imaging_driver/row_loops/statistics_rows.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

using Four = float __attribute__((vector_size(16)));
using FourInts = int32_t __attribute__((vector_size(16)));
using FourSamples = int16_t __attribute__((vector_size(8)));

// Dropping 3 bits takes samples of 0 to 32767 to indices of 0 to 4095, so the curve needs 4096
// bytes.
constexpr int kCurveShift = 3;
// At -32767, this leaves -32768 free as a value below every corrected sample, which LevelSums uses
// for a threshold that nothing can reach.
constexpr int kLowestSample = -kTileFullScale;

Four ToFour(const std::array<float, 4>& values) { return Four{values[0], values[1], values[2], values[3]}; }
// Sign-extends to 32 bits, so that the samples of up to 65536 tiles can be added without overflow.
FourInts Widen(const Tile& tile) { return __builtin_convertvector(__builtin_bit_cast(FourSamples, tile), FourInts); }

// A tile without what lies below black.
uint64_t RaiseToBlack(const Tile& tile) {
  const auto samples = __builtin_bit_cast(uint64_t, tile);
  // The sign bit of each of the four samples.
  const uint64_t signs = samples & 0x8000'8000'8000'8000;
  // For a negative sample, 0x8000 - 1 = 0x7FFF joins the sign bit to make 0xFFFF, which clears the
  // whole sample. A sample of -5 (0xFFFB) becomes 0, and 5 stays 5. The subtraction never borrows
  // from a neighbour, as each set sign only gives up its own lowest bit.
  return samples & ~(signs | (signs - (signs >> 15)));
}

// Adds the samples in pairs, as halves of one word, so that loops over tiles become vectors.
int Luma(const Tile& tile) {
  constexpr uint64_t kEvenSamples = 0x0000FFFF'0000FFFF;
  const uint64_t samples = RaiseToBlack(tile);
  // Each 32-bit half now has the sum of two samples, at most 65534, so nothing carries into the
  // other half.
  const uint64_t pairs = (samples & kEvenSamples) + (samples >> 16 & kEvenSamples);
  // The low half gets the sum of all four, at most 131068, and the cast drops the high one. The
  // result is their mean rounded down: 0 to 32767, which also fits 16 bits.
  return static_cast<uint32_t>(pairs + (pairs >> 32)) >> 2;
}

// Takes a row in tiles of the full image, not a held one. Rows below the image repeat its last
// row, so a look downwards from the bottom finds no step.
const Tile* RowAt(const TileImage& image, int y) {
  return image.HeldRow(std::min(y, image.height() - 1) >> image.shift());
}

// The part of an area inside the image; at least one tile.
TileArea Clip(const TileImage& image, const TileArea& area) {
  // Left and top are bounded only from above, so they must not be negative. An area wholly to the
  // right of the image ends up on its last column.
  const int left = std::min(area.left, image.width() - 1);
  const int top = std::min(area.top, image.height() - 1);
  return {left, top, std::clamp(area.width, 1, image.width() - left), std::clamp(area.height, 1, image.height() - top)};
}

// Four tiles that are worked on together.
struct TileGroup {
  using Words = uint64_t __attribute__((vector_size(4 * sizeof(Tile))));  // a tile in each
  using Samples = int16_t __attribute__((vector_size(4 * sizeof(Tile))));
  using Sums = uint32_t __attribute__((vector_size(8 * sizeof(Tile))));

  // Of fewer than four, the others are black.
  TileGroup(const Tile* from, int stride, int count) {
    // The usual case needs no mask, and `held` keeps its default of all ones.
    if (count == 4) {
      words = Words{ToWord(from[0]), ToWord(from[stride]), ToWord(from[2 * stride]), ToWord(from[3 * stride])};
      return;
    }
    // No tile after the last one is read, as it could lie beyond the row. With a count of 2, the
    // third word repeats the second, and the mask then clears it.
    const int last = (count - 1) * stride;
    // A comparison of vectors gives all ones where it is true, so a count of 3 makes three full
    // words and an empty one.
    held = __builtin_bit_cast(Words, Words{0, 1, 2, 3} < static_cast<uint64_t>(count));
    words = Words{ToWord(from[0]), ToWord(from[std::min(stride, last)]), ToWord(from[last]), 0} & held;
  }

  static uint64_t ToWord(const Tile& tile) { return __builtin_bit_cast(uint64_t, tile); }

  Words words;
  Words held = ~Words{};  // a mask
};

// Of each tile in a group.
struct GroupLuma {
  explicit GroupLuma(const TileGroup& group) {
    constexpr uint64_t kEvenSamples = 0x0000FFFF'0000FFFF;
    // Does for four tiles at once what Luma does for one; the two have to agree on black and on
    // rounding.
    const auto samples = __builtin_bit_cast(
        TileGroup::Words,
        __builtin_elementwise_max(__builtin_bit_cast(TileGroup::Samples, group.words), TileGroup::Samples{}));
    const TileGroup::Words pairs = (samples & kEvenSamples) + (samples >> 16 & kEvenSamples);
    // The mask drops the leftover upper pair, so that each word is just the luma of its tile, with
    // its upper half zero. AddDistance depends on that.
    words = ((pairs + (pairs >> 32)) & 0xFFFFFFFF) >> 2;
  }

  void AddDistance(const GroupLuma& other, TileGroup::Words& sums) const {
    using Halves = int32_t __attribute__((vector_size(sizeof(words))));
    // Subtracts in halves of 32 bits. The upper halves are 0 - 0, and the absolute value of the
    // lower ones is never negative, so each 64-bit word can be added as it is. Places without a
    // tile are black in both groups and add nothing.
    const Halves distance = __builtin_bit_cast(Halves, words) - __builtin_bit_cast(Halves, other.words);
    sums += __builtin_bit_cast(TileGroup::Words, __builtin_elementwise_abs(distance));
  }

  TileGroup::Words words;
};

// Calls visit(tiles, below, stride, count) for groups of up to four tiles, which are held `stride` apart and lie `step`
// apart, an even number. Answers how many tiles each of them stands for.
[[gnu::always_inline]] inline double ForEachGroup(const TileImage& image, const TileArea& area, int step, auto visit) {
  // An empty area has no visits and a weight of 0, so that its sums and counts come out as 0.
  if (area.width <= 0 || area.height <= 0) return 0;
  const TileArea inside = Clip(image, area);
  const int shift = image.shift();
  // From tiles of the image to held ones. With a halved image, a step of 2 is one held tile; an
  // odd step would be cut short here.
  const int stride = step >> shift;
  // Rounded up, since a last partial step still has a tile at its start: a width of 5 with a step
  // of 2 visits 0, 2 and 4.
  const int columns = (inside.width + step - 1) / step;
  const int rows = (inside.height + step - 1) / step;
  for (int y = inside.top; y < inside.top + inside.height; y += step) {
    const Tile* const row = RowAt(image, y);
    // The next held row, which is two tiles further down in a halved image.
    const Tile* const next_row = RowAt(image, y + (1 << shift));
    for (int i = 0, column = inside.left >> shift; i < columns; i += 4, column += 4 * stride)
      visit(row + column, next_row + column, stride, std::min(columns - i, 4));
  }
  // Uses the area as asked for, not as clipped, so that what lies outside counts like the tiles
  // visited. For 10 x 10 tiles with a step of 2 it is 100 / 25 = 4; if just 6 columns lie inside,
  // 100 / 15. Starting with 1.0 keeps the product out of int.
  return 1.0 * area.width * area.height / (columns * rows);
}

// Sums and counts samples by their level.
class LevelSums {
 public:
  explicit LevelSums(Thresholds thresholds)
      : last_dark_(std::clamp(thresholds.dark - 1, kLowestSample - 1, kTileFullScale)),
        last_normal_(std::clamp(thresholds.saturated, kLowestSample - 1, kTileFullScale)) {}

  // With `whole_tiles`, all samples of a tile have the same level.
  [[gnu::always_inline]] void Add(const TileGroup& group, int count, bool whole_tiles) {
    // The sums of all samples go to the normal level first, and Scale takes the others out again.
    // That leaves a single addition for groups without dark or saturated samples. Lanes of 32 bits
    // suffice for 65536 groups in one area.
    const auto samples = __builtin_bit_cast(TileGroup::Samples, group.words);
    sums_[kNormalLevel] += __builtin_convertvector(samples, TileGroup::Sums);
    count_ += count;
    // The mask keeps the black filling of a short group from counting as dark.
    auto dark = __builtin_bit_cast(TileGroup::Words, samples <= last_dark_) & group.held;
    auto saturated = __builtin_bit_cast(TileGroup::Words, samples > last_normal_) & group.held;
    if (__builtin_reduce_or(dark | saturated) == 0) return;  // as nearly always
    if (whole_tiles) {
      // One sample that is set makes its whole 64-bit word all ones, and with it the tile.
      dark = __builtin_bit_cast(TileGroup::Words, dark != 0);
      saturated = __builtin_bit_cast(TileGroup::Words, saturated != 0);
    }
    has_others_ = true;
    // Saturated wins over dark, so that nothing is taken from the normal level twice.
    AddTo(kDarkLevel, samples, dark & ~saturated);
    AddTo(kSaturatedLevel, samples, saturated);
  }

  // Each mean stays what it was.
  [[gnu::always_inline]] CellSums Scale(double weight) const {
    CellSums cell;
    const auto set = [&](SampleLevel level, const Four64& sums, const Four64& counts) {
      for (int k = 0; k < 4; ++k) {
        if (counts[k] == 0) continue;
        // Rounded to the nearest. The counts have 16 bits, so an area may stand for at most 65535
        // tiles.
        cell.counts[level][k] = static_cast<int>(counts[k] * weight + 0.5);
        // Multiplies by the rounded count rather than by the weight, which keeps sum / count the
        // same. With 3 samples that sum to 300 and a weight of 2.5, the count becomes 8 and the
        // sum 800: still a mean of 100. Samples below black have offset others until here; only a
        // total below zero is raised.
        cell.sums[level][k] = std::max<int64_t>(sums[k], 0) * cell.counts[level][k] / counts[k];
      }
    };
    Four64 normal_sums = Fold(sums_[kNormalLevel]);
    // Every tile has one sample of each colour, so one count serves all four.
    Four64 normal_counts = {count_, count_, count_, count_};
    for (const SampleLevel level : {kDarkLevel, kSaturatedLevel}) {
      if (!has_others_) break;
      const Four64 sums = Fold(sums_[level]), counts = Fold(counts_[level]);
      for (int k = 0; k < 4; ++k) normal_sums[k] -= sums[k], normal_counts[k] -= counts[k];
      set(level, sums, counts);
    }
    set(kNormalLevel, normal_sums, normal_counts);
    return cell;
  }

 private:
  using Four64 = std::array<int64_t, 4>;

  [[gnu::always_inline]] static Four64 Fold(const TileGroup::Sums& lanes) {
    Four64 sums = {};
    // Lane i belongs to colour i % 4. The lanes were added up as unsigned, where wrapping is
    // defined, and the cast brings back the sign.
    for (int i = 0; i < 16; ++i) sums[i % 4] += static_cast<int32_t>(lanes[i]);
    return sums;
  }

  [[gnu::always_inline]] void AddTo(SampleLevel level, const TileGroup::Samples& samples,
                                    const TileGroup::Words& mask) {
    const auto of_level = __builtin_bit_cast(TileGroup::Samples, mask);
    sums_[level] += __builtin_convertvector(samples & of_level, TileGroup::Sums);
    // A sample of this level has a mask of -1, so subtracting it counts one.
    counts_[level] -= __builtin_convertvector(of_level, TileGroup::Sums);
  }

  // Both limits are clamped to what 16 bits can hold, as a threshold far outside would otherwise
  // wrap and turn the comparison around. With a dark threshold of 0 this is -1: samples below
  // black are dark, and 0 is normal.
  const int16_t last_dark_;
  const int16_t last_normal_;
  int count_ = 0;
  bool has_others_ = false;                      // than normal ones
  TileGroup::Sums sums_[kNumSampleLevels] = {};  // the normal ones include the others
  TileGroup::Sums counts_[kNumSampleLevels] = {};
};

// The cell of a position along one axis of the shading grid, and how far into it that lies.
std::pair<int, float> LocateInGrid(int position, int origin, int cell_size, int cells) {
  // Positions before the grid or after it take the gains of its edge. Position 70 with an origin
  // of -10 and cells of 32 lies at 2.5, which is cell 2 and 0.5 into it.
  const float place = std::clamp(static_cast<float>(position - origin) / cell_size, 0.0f, static_cast<float>(cells));
  // The far edge belongs to the last cell, at a part of 1, so that there is a node at cell + 1 for
  // every answer.
  const int cell = std::min(static_cast<int>(place), cells - 1);
  return {cell, place - cell};
}

// The held columns or rows under each position of a scaled picture: never none.
std::vector<std::pair<int, int>> FindBoxes(int start, int length, int size, int shift, int held) {
  std::vector<std::pair<int, int>> boxes(size);
  const auto edge = [&](int i) {
    // A box ends where the next begins, as both ask for the same edge. For 10 columns in 4 boxes,
    // the edges are 0, 3, 5, 8 and 10.
    return static_cast<int>(std::lround(std::ldexp(start + 1.0 * i * length / size, -shift)));
  };
  for (int i = 0; i < size; ++i) {
    const int first = std::clamp(edge(i), 0, held - 1);
    // When a picture is larger than its area, edges coincide; the box then still gets one column
    // or row, and neighbouring pixels repeat it. This is also what keeps the mean from dividing by
    // zero.
    boxes[i] = {first, std::clamp(edge(i + 1), first + 1, held)};
  }
  return boxes;
}

// The colours of one row of a scaled picture.
struct RgbRow {
  explicit RgbRow(int width) : red(width), green(width), blue(width) {}

  std::vector<float> red;
  std::vector<float> green;
  std::vector<float> blue;
};

// Calls visit(y, rgb) for each of the rows.
[[gnu::always_inline]] inline void ForEachScaledRow(const ScaledView& view, int first_row, int end_row, auto visit) {
  const TileImage& image = *view.image;
  const auto columns = FindBoxes(view.area.left, view.area.width, view.width, image.shift(), image.held_width());
  const auto rows = FindBoxes(view.area.top, view.area.height, view.height, image.shift(), image.held_height());
  const Four gains = ToFour(view.gains);
  // With four or more held columns for each pixel, every second tile each way is enough for the
  // mean, at a quarter of the work.
  const int step = (view.area.width >> image.shift()) >= 4 * view.width ? 2 : 1;  // within a large box
  // One buffer for all rows: a visitor has to use the colours before it returns.
  RgbRow rgb(view.width);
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
      // The mean is taken with samples below black still negative, so that noise around black
      // cancels out. Limiting each tile first would lift dark areas.
      const Four mean = __builtin_convertvector(sum, Four) * gains / count;
      const Four limited = __builtin_elementwise_min(__builtin_elementwise_max(mean, Four{}), Four{} + kTileFullScale);
      rgb.red[x] = limited[0];
      rgb.green[x] = (limited[1] + limited[2]) / 2;
      rgb.blue[x] = limited[3];
    }
    visit(y, rgb);
  }
}

const auto& SrgbCurve() {
  // Filled on the first call; the language makes other threads wait until it is done.
  static const auto kCurve = [] {
    std::array<uint8_t, (kTileFullScale >> kCurveShift) + 1> curve;
    for (size_t i = 0; i < curve.size(); ++i) {
      // The last index stands for full scale, so that the curve runs from exactly 0 to exactly
      // 255. Index 1 gives 255 x 12.92 / 4095 = 0.8, which rounds to 1.
      const double linear = 1.0 * i / (curve.size() - 1);
      curve[i] = std::lround(255 * (linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055));
    }
    return curve;
  }();
  return kCurve;
}

// One colour of a row, through its row of the matrix and the sRGB curve. In loops that become vectors.
[[gnu::always_inline]] inline void EncodeRow(const RgbRow& rgb, const float* factors, float offset,
                                             std::vector<int>& encoded) {
  const auto& curve = SrgbCurve();
  const float in_red = factors[0], in_green = factors[1], in_blue = factors[2];
  const float *red = rgb.red.data(), *green = rgb.green.data(), *blue = rgb.blue.data();
  int* const __restrict to = encoded.data();
  const int width = encoded.size();
  // `to` first takes the indices into the curve and then, in a loop of its own, the encoded
  // values. Lookups in the same loop could keep the arithmetic from becoming vectors.
  for (int x = 0; x < width; ++x) {
    const float linear = in_red * red[x] + in_green * green[x] + in_blue * blue[x] + offset;
    const float positive = linear > 0 ? linear : 0;
    // Limited before the conversion, because a float beyond the range of int has no defined
    // result, and because the index has to stay within the table.
    to[x] = static_cast<int>(positive < kTileFullScale ? positive : kTileFullScale) >> kCurveShift;
  }
  for (int x = 0; x < width; ++x) to[x] = curve[to[x]];
}

// What turns pixels into the tiles of a row, within one column of the shading grid.
struct RowCorrection {
  const uint16_t* red;  // the row of pixels with red ones
  const uint16_t* blue;
  bool green_first;  // in the red row
  int step;          // from tile to tile, in pixels
  float scale;
  Four offsets;
  Four gains;
  Four slope;  // of the gains
};

// Neighbouring tiles, worked on together. `across` tells for each how far into the column it lies.
template <int kTiles>
[[gnu::always_inline]] inline void CorrectTiles(const RowCorrection& row, int column, const Four* across, Tile* to) {
  using Pairs = uint32_t __attribute__((vector_size(kTiles * sizeof(Tile))));
  using Samples = uint16_t __attribute__((vector_size(kTiles * sizeof(Tile))));
  using Ints = int32_t __attribute__((vector_size(kTiles * sizeof(FourInts))));
  using Floats = float __attribute__((vector_size(kTiles * sizeof(Four))));
  // Two neighbouring pixels of 16 bits in each element: the red row's pair of a tile, then the
  // blue row's.
  std::array<uint32_t, 2 * kTiles> pixels;
  std::array<Four, kTiles> offsets, gains, slopes;
  for (int i = 0; i < kTiles; ++i) {
    std::memcpy(&pixels[2 * i], row.red + (column + i) * row.step, sizeof(uint32_t));
    std::memcpy(&pixels[2 * i + 1], row.blue + (column + i) * row.step, sizeof(uint32_t));
    offsets[i] = row.offsets;
    gains[i] = row.gains;
    slopes[i] = row.slope * across[i];
  }
  auto pairs = __builtin_bit_cast(Pairs, pixels);
  // With green first, the pairs are gr r and b gb. Swapping the halves of both gives r gr and gb
  // b, the order of a Tile.
  if (row.green_first) pairs = pairs << 16 | pairs >> 16;
  const auto raw = __builtin_convertvector(__builtin_bit_cast(Samples, pairs), Floats);
  const Floats gain = __builtin_bit_cast(Floats, gains) + __builtin_bit_cast(Floats, slopes);
  // The 0.5 makes the later cut to an integer round positive values to the nearest. A pixel of
  // 1000 with a scale of 8, an offset of 512 and a gain of 2 becomes 7488 x 2 = 14976.
  const Floats value = (raw * row.scale - __builtin_bit_cast(Floats, offsets)) * gain + 0.5f;
  const Floats limited =
      __builtin_elementwise_min(__builtin_elementwise_max(value, Floats{} + kLowestSample), Floats{} + kTileFullScale);
  // Goes through signed 32 bits, as a negative float has no defined value in an unsigned type. The
  // low 16 bits are then the signed sample.
  const auto samples = __builtin_convertvector(__builtin_convertvector(limited, Ints), Samples);
  std::memcpy(to, &samples, sizeof(samples));
}

}  // namespace

TileImage::TileImage(int width, int height, bool halved, std::vector<Tile>& memory)
    : width_(width), height_(height), shift_(halved) {
  // One more tile in each row has room for the copy at its end. The memory never shrinks and is
  // not cleared, so tiles of an earlier image may remain until their rows are corrected. Growing
  // it moves the tiles, which leaves any earlier image in the same memory with a stale pointer.
  memory.resize(std::max(memory.size(), static_cast<size_t>(held_width() + 1) * held_height()));
  tiles_ = memory.data();
}

WIDEST_VECTORS void CorrectTileRows(const uint16_t* pixels, int pixels_per_row, const TileCorrections& corrections,
                                    int first_held_row, int end_held_row, TileImage& image) {
  const ShadingGrid* const shading = corrections.shading;
  const int width = image.held_width();
  const int shift = image.shift();
  std::vector<Four> across(width);
  // Entry k is the first held column after grid column k. Without shading, the first one spans the
  // whole row, and its slope is 0 as all gains are equal.
  std::array<int, ShadingGrid::kColumns> ends = {shading == nullptr ? width : 0};  // of each column of the grid
  for (int x = 0; shading != nullptr && x < width; ++x) {
    const auto [cell, part] =
        LocateInGrid(x << shift, shading->first_cell.left, shading->first_cell.width, ShadingGrid::kColumns - 1);
    across[x] += part;
    // Filling all later entries too keeps the ends in order when grid columns have no tiles: such
    // a column ends where it begins, and the loops below pass over it.
    for (int i = cell; i < ShadingGrid::kColumns; ++i) ends[i] = x + 1;
  }

  std::array<Four, ShadingGrid::kColumns> gains;
  for (int y = first_held_row; y < end_held_row; ++y) {
    // The vertical part of the bilinear gains is the same along a row, so it is worked out once
    // here; CorrectTiles adds the horizontal part.
    gains.fill(ToFour(corrections.gains));
    if (shading != nullptr) {
      const auto [row, down] =
          LocateInGrid(y << shift, shading->first_cell.top, shading->first_cell.height, ShadingGrid::kRows - 1);
      for (size_t i = 0; i < gains.size(); ++i)
        gains[i] *= ToFour(shading->gains[row][i]) * (1 - down) + ToFour(shading->gains[row + 1][i]) * down;
    }
    // `pixels` is the start of the whole image, whatever the first row. Held row 3 of a halved
    // image is tile row 6, made of pixel rows 12 and 13.
    const uint16_t* const upper = pixels + static_cast<size_t>(2 * (y << shift)) * pixels_per_row;
    const uint16_t* const lower = upper + pixels_per_row;
    const bool red_below = corrections.bayer_type & 2;
    RowCorrection correction = {.red = red_below ? lower : upper,
                                .blue = red_below ? upper : lower,
                                .green_first = (corrections.bayer_type & 1) != 0,
                                .step = 2 << shift,
                                .scale = corrections.scale,
                                .offsets = ToFour(corrections.offsets)};
    Tile* const to = image.HeldRow(y);
    for (int x = 0, cell = 0; x < width; ++cell) {
      correction.gains = gains[cell];
      correction.slope = gains[cell + 1] - gains[cell];
      // Groups of four stop at the end of a grid column, because gains and slope are shared by a
      // group and change there. Single tiles fill the rest.
      for (; x + 4 <= ends[cell]; x += 4) CorrectTiles<4>(correction, x, &across[x], &to[x]);
      for (; x < ends[cell]; ++x) CorrectTiles<1>(correction, x, &across[x], &to[x]);
    }
    // SumWholeTiles reads the tile to the right of each one it visits; after the last, this copy
    // gives a step of 0.
    to[width] = to[width - 1];
  }
}

WIDEST_VECTORS CellSums SumSamples(const TileImage& image, const TileArea& area, Thresholds thresholds) {
  LevelSums levels(thresholds);
  const auto add = [&](const Tile* tiles, const Tile*, int stride, int count) __attribute__((always_inline)) {
    levels.Add(TileGroup(tiles, stride, count), count, /*whole_tiles=*/false);
  };
  return levels.Scale(ForEachGroup(image, area, 2, add));
}

WIDEST_VECTORS CellSums SumWholeTiles(const TileImage& image, const TileArea& area, Thresholds thresholds) {
  LevelSums levels(thresholds);
  std::array<TileGroup::Words, 2> steps = {};
  const auto add = [&](const Tile* tiles, const Tile* below, int stride, int count) __attribute__((always_inline)) {
    const TileGroup group(tiles, stride, count);
    levels.Add(group, count, /*whole_tiles=*/true);
    const GroupLuma luma(group);
    luma.AddDistance(GroupLuma(TileGroup(below, stride, count)), steps[0]);
    luma.AddDistance(GroupLuma(TileGroup(tiles + 1, stride, count)), steps[1]);
  };
  const double weight = ForEachGroup(image, area, 2, add);
  CellSums cell = levels.Scale(weight);
  for (size_t i = 0; i < steps.size(); ++i)
    cell.luma_steps[i] = static_cast<int64_t>(__builtin_reduce_add(steps[i]) * weight / (1 << image.shift()));
  return cell;
}

void CountLevels(const TileImage& image, const TileArea& area, int bins_log2, Histograms& histograms) {
  // At most 512 bins: with 9 bits the shift is 6, and 32767 >> 6 = 511. With fewer bits the upper
  // bins stay at 0.
  const int shift = 15 - std::min(bins_log2, 9);
  // Neighbours are often alike, and adding to the same bin again has to wait for the last time.
  std::array<Histograms, 4> parts = {};
  const auto add = [&](const Tile* tiles, const Tile*, int stride, int count) {
    for (int i = 0; i < count; ++i) {
      // Samples below black would give negative indices, so they go to the first bin.
      const auto tile = __builtin_bit_cast(Tile, RaiseToBlack(tiles[i * stride]));
      ++parts[i][0][tile[0] >> shift];
      ++parts[i][1][(tile[1] + tile[2]) / 2 >> shift];
      ++parts[i][2][tile[3] >> shift];
      ++parts[i][3][Luma(tile) >> shift];
    }
  };
  const double weight = ForEachGroup(image, area, 4, add);
  for (size_t color = 0; color < histograms.size(); ++color) {
    for (size_t bin = 0; bin < histograms[color].size(); ++bin) {
      uint32_t count = 0;
      for (const Histograms& part : parts) count += part[color][bin];
      // Replaces what the histogram held before. Each bin is rounded by itself, so the total can
      // differ a little from the area.
      histograms[color][bin] = std::lround(count * weight);
    }
  }
}

WIDEST_VECTORS uint64_t SumLuma(const TileImage& image, const TileArea& area) {
  TileGroup::Words sums = {};
  const auto add = [&](const Tile* tiles, const Tile*, int stride, int count)
                       __attribute__((always_inline)) { sums += GroupLuma(TileGroup(tiles, stride, count)).words; };
  const double weight = ForEachGroup(image, area, 2, add);
  return __builtin_reduce_add(sums) * weight + 0.5;
}

WIDEST_VECTORS std::array<uint64_t, 4> SumContrast(const TileImage& image, const TileArea& area) {
  constexpr int kFar = 4;
  std::array<uint64_t, 4> sums = {};
  if (area.width <= 0 || area.height <= 0) return sums;
  const TileArea inside = Clip(image, area);
  // Four more lumas to the right and four more rows below hold what the far steps reach for, so
  // the loops over distances need no checks at the edges.
  const int stride = inside.width + kFar;
  const int held = std::min(stride, image.width() - inside.left);
  std::vector<int16_t> lumas(static_cast<size_t>(stride) * (inside.height + kFar));
  for (int y = 0; y < inside.height + kFar; ++y) {
    const Tile* const from = RowAt(image, inside.top + y) + inside.left;
    int16_t* const to = &lumas[y * stride];
    for (int x = 0; x < held; ++x) to[x] = Luma(from[x]);
    // Beyond the image the last luma repeats, so a step over its edge is 0. RowAt does the same
    // for the rows below.
    std::fill(to + held, to + stride, to[held - 1]);
  }
  // Offsets within the flat array of lumas; a whole stride is one row down.
  const int distances[] = {1, kFar, stride, kFar * stride};
  for (int y = 0; y < inside.height; ++y) {
    const int16_t* const row = &lumas[y * stride];
    for (size_t i = 0; i < sums.size(); ++i) {
      // A sum of 32 bits for each row lets more lanes run at once than 64 bits would; the row's
      // total is then added to the wide one.
      uint32_t sum = 0;
      for (int x = 0; x < inside.width; ++x) sum += std::abs(row[x + distances[i]] - row[x]);
      sums[i] += sum;
    }
  }
  return sums;
}

WIDEST_VECTORS void ScaleRgbRows(const ScaledView& view, int first_row, int end_row, uint16_t* planes) {
  ForEachScaledRow(view, first_row, end_row, [&](int y, const RgbRow& rgb) __attribute__((always_inline)) {
    // `y` counts from the top of the picture, so `planes` is its start even when just some of the
    // rows are asked for.
    uint16_t* to = planes + y * view.width;
    for (const std::vector<float>* color : {&rgb.red, &rgb.green, &rgb.blue}) {
      for (int x = 0; x < view.width; ++x) to[x] = (*color)[x] + 0.5f;
      to += view.width * view.height;
    }
  });
}

WIDEST_VECTORS void ScaleYuvRows(const ScaledView& view, const TileColorMatrix& matrix, int first_row, int end_row,
                                 const ScaledYuvPlanes& planes) {
  const int width = view.width;
  std::vector<int> red(width), green(width), blue(width);
  ForEachScaledRow(view, first_row, end_row, [&](int y, const RgbRow& rgb) __attribute__((always_inline)) {
    EncodeRow(rgb, &matrix.rows[0], matrix.offsets[0], red);
    EncodeRow(rgb, &matrix.rows[3], matrix.offsets[1], green);
    EncodeRow(rgb, &matrix.rows[6], matrix.offsets[2], blue);
    uint8_t* const __restrict luma = &planes.luma[y * planes.luma_stride];
    // The factors add up to 256, so white gives (255 x 256 + 128) >> 8 = 255 and stays in a byte.
    for (int x = 0; x < width; ++x) luma[x] = (77 * red[x] + 150 * green[x] + 29 * blue[x] + 128) >> 8;
    // The row shift is 0 or 1 and serves as a mask too: with 1, odd rows have no chroma of their
    // own.
    if (planes.chroma == nullptr || (y & planes.chroma_row_shift) != 0) return;
    uint8_t* const __restrict chroma = &planes.chroma[(y >> planes.chroma_row_shift) * planes.chroma_stride];
    // Chroma comes from the left pixel of each pair, not from their mean. An odd width still
    // writes a full pair, so 5 pixels need 6 bytes.
    for (int x = 0; x < width; x += 2) {
      // The factors cancel for grey, which gives 128. Adding 127 rather than 128 keeps pure red in
      // a byte: (128 x 255 + 127) >> 8 = 127 makes 255, where one more would make 256 and wrap to
      // 0.
      chroma[x] = 128 + ((128 * red[x] - 107 * green[x] - 21 * blue[x] + 127) >> 8);
      chroma[x + 1] = 128 + ((128 * blue[x] - 43 * red[x] - 85 * green[x] + 127) >> 8);
    }
  });
}

uint8_t EncodeSrgbSample(int sample) { return SrgbCurve()[std::clamp(sample, 0, kTileFullScale) >> kCurveShift]; }

}  // namespace imaging_driver
