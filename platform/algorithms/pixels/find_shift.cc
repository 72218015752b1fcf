#include "platform/algorithms/pixels/find_shift.h"

#include <cstddef>
#include <cstdlib>
#include <limits>

namespace platform {
namespace {

const uint8_t* At(GreyPlane plane, int x, int y) { return plane.samples + ptrdiff_t{y} * plane.stride + x; }

// Without the thread sanitizer, which would slow it fifteen times.
__attribute__((no_sanitize("thread"))) uint32_t RowDifference(const uint8_t* a, const uint8_t* b, int width) {
  uint32_t sum = 0;
  for (int x = 0; x < width; ++x) sum += std::abs(a[x] - b[x]);
  return sum;
}

}  // namespace

Shift FindShift(GreyPlane current, GreyPlane previous, int width, int height) {
  Shift best;
  uint64_t least = std::numeric_limits<uint64_t>::max();
  const auto compare = [&](Shift shift) {
    uint64_t sum = 0;
    for (int y = kMaxShift; y < height - kMaxShift && sum < least; ++y) {
      sum += RowDifference(At(current, kMaxShift, y), At(previous, kMaxShift + shift.x, y + shift.y),
                           width - 2 * kMaxShift);
    }
    if (sum >= least) return;
    least = sum;
    best = shift;
  };
  compare({});  // first, so that it wins a tie
  for (int y = -kMaxShift; y <= kMaxShift; ++y) {
    for (int x = -kMaxShift; x <= kMaxShift; ++x) compare({x, y});
  }
  return best;
}

}  // namespace platform
