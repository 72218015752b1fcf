// The one motion between two images of a scene, as the align block, the library's aligner and the learned one find it.
#pragma once

#include <cstdint>

namespace platform {

// A plane of 8-bit samples; the stride is in bytes.
struct GreyPlane {
  const uint8_t* samples = nullptr;
  int stride = 0;
};

struct Shift {
  int x = 0;
  int y = 0;

  bool operator==(const Shift&) const = default;
};

inline constexpr int kMaxShift = 4;

// Where the content of `current` was in `previous`: the sample at p resembles the previous one at p + shift. Looks at
// whole samples up to kMaxShift in both directions, and at every row, or it would miss the lines of a regular pattern
// that lie between them. No shift when none fits better, and for images too small to be shifted.
Shift FindShift(GreyPlane current, GreyPlane previous, int width, int height);

}  // namespace platform
