#include "platform/algorithms/pixels/box_mean.h"

#include <algorithm>
#include <cstddef>
#include <vector>

namespace platform {

// Without the thread sanitizer, which would slow it fifteen times.
__attribute__((no_sanitize("thread"))) void BoxMean(uint8_t* plane, int width, int height, int stride, int radius) {
  if (width <= 0 || height <= 0) return;
  std::vector<uint8_t> source(size_t{1} * width * height);
  for (ptrdiff_t y = 0; y < height; ++y) std::copy_n(plane + y * stride, width, &source[y * width]);
  const auto row = [&](int y) { return &source[size_t{1} * std::clamp(y, 0, height - 1) * width]; };

  const int side = 2 * radius + 1;
  const float share = 1.f / (side * side);
  std::vector<int> padded(width + side);
  int* const columns = padded.data() + radius;  // sums over the rows of the square
  for (int y = -radius - 1; y < radius; ++y) {
    const uint8_t* const entering = row(y);
    for (int x = 0; x < width; ++x) columns[x] += entering[x];
  }
  for (int y = 0; y < height; ++y) {
    const uint8_t* const entering = row(y + radius);
    const uint8_t* const leaving = row(y - radius - 1);
    for (int x = 0; x < width; ++x) columns[x] += entering[x] - leaving[x];
    std::fill_n(columns - radius, radius, columns[0]);
    std::fill_n(columns + width, radius, columns[width - 1]);

    uint8_t* const out = plane + ptrdiff_t{y} * stride;
    int sum = 0;
    for (int x = -radius; x < radius; ++x) sum += columns[x];
    for (int x = 0; x < width; ++x) {
      sum += columns[x + radius];
      out[x] = static_cast<uint8_t>(sum * share + 0.5f);
      sum -= columns[x - radius];
    }
  }
}

}  // namespace platform
