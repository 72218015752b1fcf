// The motion vectors of a frame as the alignment hardware writes them: a word for each block of 64 x 64 pixels, in rows
// that are padded to eight words.
#pragma once

#include <cstddef>
#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/math/size_utils.h"

namespace rezaz {

inline constexpr int32_t kMotionBlockSize = 64;

constexpr Size GetMotionVectorGridSize(Size frame_size) {
  return {static_cast<int32_t>(DivideRoundUp(frame_size.width, kMotionBlockSize)),
          static_cast<int32_t>(DivideRoundUp(frame_size.height, kMotionBlockSize))};
}

// In pixels; each has 12 bits.
struct MotionVector {
  static constexpr MotionVector FromWord(uint32_t word) {
    return {.vertical = static_cast<int32_t>(word << 12) >> 20, .horizontal = static_cast<int32_t>(word) >> 20};
  }

  // The lowest byte of a word is not the vector's, and stays.
  constexpr uint32_t IntoWord(uint32_t word) const {
    return (word & 0xFF) | (static_cast<uint32_t>(vertical) & 0xFFF) << 8 | static_cast<uint32_t>(horizontal) << 20;
  }

  friend bool operator==(const MotionVector&, const MotionVector&) = default;

  int32_t vertical = 0;
  int32_t horizontal = 0;
};

// Where the words of a grid of that size lie.
struct MotionVectorLayout {
  constexpr size_t stride() const { return DivideRoundUp(size.width, 8) * 8; }  // words
  constexpr size_t IndexOf(int32_t row, int32_t column) const { return row * stride() + column; }
  constexpr size_t GetBufferSize() const { return size.height * stride() * sizeof(uint32_t); }  // bytes

  Size size;
};

}  // namespace rezaz
