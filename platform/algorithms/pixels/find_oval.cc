#include "platform/algorithms/pixels/find_oval.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <vector>

namespace platform {
namespace {

constexpr int kCellSide = 8;                              // pixels
constexpr int kPairsPerCell = kCellSide * kCellSide / 4;  // one for each 2 x 2 pixels
constexpr int kLeastColor = 12 * kPairsPerCell;

// An ellipse fills pi / 4 of its box.
constexpr float kLeastFilled = 0.65f;
constexpr float kMostFilled = 0.9f;

// The first component less the second, summed over a cell. Without the thread sanitizer, which would slow it.
__attribute__((no_sanitize("thread"))) int ColorOfCell(const uint8_t* chroma, int stride) {
  static_assert(std::endian::native == std::endian::little);
  constexpr uint64_t kFirstBytes = 0x00FF'00FF'00FF'00FF;  // of four pairs
  uint64_t first = 0;
  uint64_t second = 0;
  for (int y = 0; y < kCellSide / 2; ++y) {
    uint64_t row;
    std::memcpy(&row, chroma + ptrdiff_t{y} * stride, sizeof(row));
    first += row & kFirstBytes;
    second += row >> 8 & kFirstBytes;
  }
  const auto add_up = [](uint64_t sums) { return static_cast<int>(sums * 0x0001'0001'0001'0001 >> 48); };
  return add_up(first) - add_up(second);
}

// There are few different colours, so that they are counted faster than sorted.
int GetMedian(const std::vector<int>& cells, int least, int most) {
  std::vector<size_t> counts(most - least + 1);
  for (const int cell : cells) ++counts[cell - least];
  int median = least;
  for (size_t below = counts[0]; below <= cells.size() / 2; below += counts[++median - least]) continue;
  return median;
}

// Along one axis, in pixels. An ellipse is four standard deviations long.
struct Spread {
  void Add(int cell) {
    ++count;
    sum += cell;
    squares += cell * cell;
  }
  float mean() const { return sum / count; }
  float length() const {
    const float variance = squares / count - mean() * mean() + 1.f / 12;  // the last for the extent of a cell
    return 4 * std::sqrt(variance) * kCellSide;
  }
  float start() const { return (mean() + 0.5f) * kCellSide - length() / 2; }

  float count = 0;
  float sum = 0;
  float squares = 0;
};

}  // namespace

bool Oval::Contains(int x, int y) const {
  const float across = (x + 0.5f - left) / width * 2 - 1;
  const float down = (y + 0.5f - top) / height * 2 - 1;
  return across * across + down * down <= 1;
}

std::optional<Oval> FindOval(const uint8_t* chroma, int stride, int width, int height) {
  const int columns = width / kCellSide;
  const int rows = height / kCellSide;
  if (columns <= 0 || rows <= 0) return std::nullopt;
  std::vector<int> cells;
  cells.reserve(size_t{1} * columns * rows);
  for (int y = 0; y < rows; ++y) {
    const uint8_t* const row = chroma + ptrdiff_t{y} * (kCellSide / 2) * stride;
    for (int x = 0; x < columns; ++x) cells.push_back(ColorOfCell(row + x * kCellSide, stride));
  }
  const auto [least, most] = std::ranges::minmax(cells);
  if (most - least < kLeastColor) return std::nullopt;  // without the work for the median
  // Against the median, so that a cast of the whole picture does not count. The oval has one colour, and a cell belongs
  // to it that has half of that; edges elsewhere have fringes of less.
  const int middle = GetMedian(cells, least, most);
  const int color = most - middle > middle - least ? most - middle : least - middle;
  if (std::abs(color) < kLeastColor) return std::nullopt;

  int left = columns, top = rows, right = 0, bottom = 0;
  Spread across, down;
  for (int y = 0; y < rows; ++y) {
    for (int x = 0; x < columns; ++x) {
      const int difference = cells[y * columns + x] - middle;
      if (2 * (color > 0 ? difference : -difference) < std::abs(color)) continue;
      left = std::min(left, x);
      right = std::max(right, x + 1);
      top = std::min(top, y);
      bottom = std::max(bottom, y + 1);
      across.Add(x);
      down.Add(y);
    }
  }
  const int box_width = right - left;
  const int box_height = bottom - top;
  if (across.count == 0 || box_height <= box_width) return std::nullopt;
  const float filled = across.count / (box_width * box_height);
  if (filled < kLeastFilled || filled > kMostFilled) return std::nullopt;
  // All marks together say more precisely where it lies than the outermost.
  return Oval{static_cast<int>(std::lround(across.start())), static_cast<int>(std::lround(down.start())),
              static_cast<int>(std::lround(across.length())), static_cast<int>(std::lround(down.length()))};
}

}  // namespace platform
