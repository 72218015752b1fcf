#include "platform/algorithms/pixels/find_oval.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <memory>
#include <ranges>
#include <span>
#include <vector>

#include "platform/processor/widest_vectors.h"

namespace platform {
namespace {

constexpr int kCellSide = 8;                              // pixels
constexpr int kPairsPerCell = kCellSide * kCellSide / 4;  // one for each 2 x 2 pixels
constexpr int kMostColor = 255 * kPairsPerCell;
constexpr int kLeastColor = 12 * kPairsPerCell;

// An ellipse fills pi / 4 of its box.
constexpr float kLeastFilled = 0.65f;
constexpr float kMostFilled = 0.9f;

// Of each cell of a row: the first component less the second, summed up.
WIDEST_VECTORS void MeasureColors(const uint8_t* chroma, ptrdiff_t stride, int columns, int16_t* cells) {
  static_assert(std::endian::native == std::endian::little);
  constexpr uint64_t kFirstBytes = 0x00FF'00FF'00FF'00FF;  // of four pairs
  for (int x = 0; x < columns; ++x) {
    uint64_t sums = 0;  // of each pair's difference, plus 255
    for (int y = 0; y < kCellSide / 2; ++y) {
      uint64_t row;
      std::memcpy(&row, chroma + y * stride + x * kCellSide, sizeof(row));
      sums += (row & kFirstBytes) + (~row >> 8 & kFirstBytes);
    }
    sums += sums >> 32;
    sums += sums >> 16;
    cells[x] = static_cast<int16_t>((sums & 0xFFFF) - 255 * kPairsPerCell);
  }
}

// How many are at most `value`. At most 65535 cells, since 16 bits are the fastest to count with.
WIDEST_VECTORS uint16_t CountUpTo(int16_t value, const int16_t* cells, size_t count) {
  uint16_t found = 0;
  for (size_t i = 0; i < count; ++i) found += cells[i] <= value;
  return found;
}

// How many cells of a row are neither below nor above. Counts them in each column, too.
WIDEST_VECTORS uint16_t CountWithin(int16_t lowest, int16_t highest, const int16_t* cells, int columns,
                                    uint16_t* in_columns) {
  uint16_t found = 0;
  for (int x = 0; x < columns; ++x) {
    const uint16_t is_within = cells[x] >= lowest && cells[x] <= highest;
    in_columns[x] += is_within;
    found += is_within;
  }
  return found;
}

// Counts a few times, which is faster than to sort.
int GetMedian(std::span<const int16_t> cells, int least, int most) {
  const auto is_below = [cells](int16_t guess) {
    constexpr size_t kPart = 32768;
    size_t count = 0;
    for (size_t start = 0; start < cells.size(); start += kPart)
      count += CountUpTo(guess, &cells[start], std::min(kPart, cells.size() - start));
    return count <= cells.size() / 2;
  };
  return *std::ranges::partition_point(std::views::iota(least, most + 1), is_below);
}

// Along one axis, in cells unless said otherwise. An ellipse is four standard deviations long.
struct Spread {
  // From how many lie at each place.
  explicit Spread(std::span<const uint16_t> counts) {
    for (int64_t i = 0; i < std::ssize(counts); ++i) {
      if (counts[i] == 0) continue;
      if (count == 0) first = i;
      end = i + 1;
      count += counts[i];
      sum += counts[i] * i;
      squares += counts[i] * i * i;
    }
  }
  float mean() const { return static_cast<float>(sum) / count; }
  // These two in pixels.
  float length() const {
    const float variance = static_cast<float>(squares) / count - mean() * mean() + 1.f / 12;  // for a cell's extent
    return 4 * std::sqrt(variance) * kCellSide;
  }
  float start() const { return (mean() + 0.5f) * kCellSide - length() / 2; }

  int first = 0;
  int end = 0;
  int count = 0;
  int64_t sum = 0;
  int64_t squares = 0;
};

}  // namespace

std::optional<Oval> FindOval(const uint8_t* chroma, int stride, int width, int height) {
  const int columns = width / kCellSide;
  const int rows = height / kCellSide;
  if (columns <= 0 || rows <= 0) return std::nullopt;
  const size_t count = size_t{1} * columns * rows;
  const auto storage = std::make_unique_for_overwrite<int16_t[]>(count);
  const std::span cells(storage.get(), count);
  const auto row = [&](int y) { return cells.subspan(size_t{1} * y * columns, columns); };
  for (int y = 0; y < rows; ++y)
    MeasureColors(chroma + ptrdiff_t{y} * (kCellSide / 2) * stride, stride, columns, row(y).data());
  int16_t least = kMostColor;
  int16_t most = -kMostColor;
  for (const int16_t cell : cells) {
    least = std::min(least, cell);
    most = std::max(most, cell);
  }
  if (most - least < kLeastColor) return std::nullopt;  // without the work for the median
  // Against the median, so that a cast of the whole picture does not count. The oval has one colour, and a cell belongs
  // to it that has half of that; edges elsewhere have fringes of less.
  const int middle = GetMedian(cells, least, most);
  const bool is_above = most - middle > middle - least;
  const int color = is_above ? most - middle : middle - least;
  if (color < kLeastColor) return std::nullopt;
  const int half = (color + 1) / 2;
  const auto lowest = static_cast<int16_t>(is_above ? middle + half : least);
  const auto highest = static_cast<int16_t>(is_above ? most : middle - half);

  std::vector<uint16_t> in_columns(columns);  // cells of the oval
  std::vector<uint16_t> in_rows(rows);
  for (int y = 0; y < rows; ++y) in_rows[y] = CountWithin(lowest, highest, row(y).data(), columns, in_columns.data());
  const Spread across(in_columns);
  const Spread down(in_rows);
  const int box_width = across.end - across.first;
  const int box_height = down.end - down.first;
  if (box_height <= box_width) return std::nullopt;
  const float filled = static_cast<float>(across.count) / (box_width * box_height);
  if (filled < kLeastFilled || filled > kMostFilled) return std::nullopt;
  // All marks together say more precisely where it lies than the outermost.
  return Oval{static_cast<int>(std::lround(across.start())), static_cast<int>(std::lround(down.start())),
              static_cast<int>(std::lround(across.length())), static_cast<int>(std::lround(down.length()))};
}

}  // namespace platform
