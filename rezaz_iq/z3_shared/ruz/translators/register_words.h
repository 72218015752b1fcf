// Rounds values and packs them into 32-bit register words, for the translators and the drivers that write their
// records.
//
//   word = Field(0, 14, width) | Field(16, 14, height);
//   std::array<uint32_t, 33> words = PackWords<2>(registers.gamma_rgb_x_pnts_tbl);
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "rezaz/api/util/bit_field.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

// Makes a cast to an integer, which truncates, round to nearest with halves away from zero. Loops over tables use this
// instead of std::round, which is a call.
template <std::floating_point Float>
Float AddHalf(Float value) {
  constexpr Float kBelowHalf = (1 - std::numeric_limits<Float>::epsilon() / 2) / 2;  // 0.5 would lift 0.49999997 to 1
  return value + std::copysign(kBelowHalf, value);
}

// What does not fit becomes the nearest limit, and a NaN becomes 0.
inline int32_t Round(std::floating_point auto value) { return SaturatingCast<int32_t>(AddHalf(value)); }

// A value that is wider than the field loses its high bits; a negative one is stored as two's complement.
constexpr uint32_t Field(int offset, int width, int64_t value) {
  return (static_cast<uint64_t>(value) & LowBitMask(width)) << offset;
}

constexpr uint32_t Flag(int bit, bool value) { return Field(bit, 1, value); }

// Two fields of that width, at the bits 0 and 16.
constexpr uint32_t FieldPair(int width, int64_t low, int64_t high) {
  return Field(0, width, low) | Field(16, width, high);
}

// So many entries a word, evenly spaced, the first in the lowest bits. What is left of the last word is zero.
template <int kPerWord, int kWidth = 32 / kPerWord, typename Entry, size_t kEntries>
constexpr auto PackWords(const std::array<Entry, kEntries>& entries) {
  const auto pack = [&](size_t first, int count) {
    uint32_t word = 0;
    for (int i = 0; i < count; ++i) word |= Field(i * (32 / kPerWord), kWidth, entries[first + i]);
    return word;
  };
  constexpr size_t kWhole = kEntries / kPerWord;
  constexpr int kLeft = kEntries % kPerWord;
  std::array<uint32_t, kWhole + (kLeft > 0)> words{};
  for (size_t i = 0; i < kWhole; ++i) words[i] = pack(i * kPerWord, kPerWord);
  if constexpr (kLeft > 0) words[kWhole] = pack(kWhole * kPerWord, kLeft);
  return words;
}

// The words of a record in the order of its members. Tables of 16-bit entries come out two entries a word, so they
// must have even lengths.
template <typename Record>
  requires(std::has_unique_object_representations_v<Record> && sizeof(Record) % sizeof(uint32_t) == 0)
constexpr auto RecordWords(const Record& record) {
  static_assert(std::endian::native == std::endian::little);
  return std::bit_cast<std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>>(record);
}

}  // namespace rezaz
