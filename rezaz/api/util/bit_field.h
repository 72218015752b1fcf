// Changes single fields of a register word and reads them back. A word that is made in one go is easier to read with
// `Field` and `Flag` of register_words.h, which nearly all drivers and tuning translators use.
//
//   uint32_t word = 0;
//   SetBits32<16, 14>(&word, height);
//   SetFlag32<31>(&word, true);
//
// A value that is wider than its field loses its high bits; a negative one is stored as two's complement. The other
// bits of the word keep their values.
#pragma once

#include <cstdint>

namespace rezaz {

// The lowest `width` bits set, for widths from 1 to 64.
constexpr uint64_t LowBitMask(int width) { return ~uint64_t{0} >> (64 - width); }

template <int kOffset, int kWidth>
  requires(kOffset >= 0 && kWidth > 0 && kOffset + kWidth <= 64)
constexpr void SetBits64(uint64_t* word, uint64_t value) {
  constexpr uint64_t kMask = LowBitMask(kWidth) << kOffset;
  *word = (*word & ~kMask) | ((value << kOffset) & kMask);
}

template <int kOffset, int kWidth>
  requires(kOffset >= 0 && kWidth > 0 && kOffset + kWidth <= 32)
constexpr void SetBits32(uint32_t* word, uint32_t value) {
  constexpr uint32_t kMask = LowBitMask(kWidth) << kOffset;
  *word = (*word & ~kMask) | ((value << kOffset) & kMask);
}

template <int kBit>
constexpr void SetFlag32(uint32_t* word, bool value) {
  SetBits32<kBit, 1>(word, value);
}

template <int kOffset, int kWidth>
  requires(kOffset >= 0 && kWidth > 0 && kOffset + kWidth <= 32)
constexpr uint32_t GetBits32(const uint32_t* word) {
  return (*word >> kOffset) & LowBitMask(kWidth);
}

}  // namespace rezaz
