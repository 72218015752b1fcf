// The packed image of a register block, as the hardware reads it: the base of the generated layouts in
// ruz_z3aa_regvals.h, which name its fields.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <type_traits>

#include "rezaz/api/util/bit_field.h"

namespace rezaz {

// Where a field lies in an image. Fields are not aligned and may run on into the following words.
struct PackedField {
  int bit;  // from bit 0 of the first word
  int width;
  int count = 1;   // elements of an array
  int stride = 0;  // bits from the start of one element to that of the next
};

// Whether the fields lie within an image of that size and no bit belongs to two of them.
template <size_t kBytes>
consteval bool FieldsFit(std::initializer_list<PackedField> fields) {
  std::array<bool, kBytes * 8> taken{};
  for (const PackedField& field : fields) {
    for (int i = 0; i < field.count * field.width; ++i) {
      const size_t bit = field.bit + i / field.width * field.stride + i % field.width;
      if (bit >= taken.size() || taken[bit]) return false;
      taken[bit] = true;
    }
  }
  return true;
}

[[noreturn]] void FailRegisterIndex(const char* field_name, const char* class_name);

// A new image is all zeros.
template <size_t kBytes>
class RegisterImage {
 public:
  static_assert(kBytes % sizeof(uint32_t) == 0 && std::endian::native == std::endian::little);

  static constexpr uint64_t GetNativeSize() { return kBytes; }
  uint8_t* GetNativeData() { return reinterpret_cast<uint8_t*>(words_.data()); }
  const uint8_t* GetNativeData() const { return reinterpret_cast<const uint8_t*>(words_.data()); }

 protected:
  // The start of an array's element. An index out of range is fatal.
  static int ElementBit(PackedField field, int index, const char* field_name, const char* class_name) {
    if (index < 0 || index >= field.count) FailRegisterIndex(field_name, class_name);
    return field.bit + index * field.stride;
  }

  // Stores the low bits of the value. With a constant position the loop unrolls into shifts and masks.
  [[gnu::always_inline]] void Set(int bit, int width, uint64_t value) {
    for (int word = bit / kWordBits, shift = bit % kWordBits; width > 0; ++word, shift = 0) {
      const int taken = std::min(width, kWordBits - shift);
      const uint32_t mask = LowBitMask(taken) << shift;
      words_[word] = (words_[word] & ~mask) | ((value << shift) & mask);
      value >>= taken;
      width -= taken;
    }
  }

  // Extends the sign if T has one.
  template <typename T>
  [[gnu::always_inline]] T Get(int bit, int width) const {
    uint64_t value = 0;
    for (int word = bit / kWordBits, shift = bit % kWordBits, done = 0; done < width; ++word, shift = 0) {
      value |= uint64_t{words_[word] >> shift} << done;
      done += kWordBits - shift;
    }
    const uint64_t sign = std::is_signed_v<T> ? uint64_t{1} << (width - 1) : 0;
    return static_cast<T>(((value & LowBitMask(width)) ^ sign) - sign);
  }

 private:
  static constexpr int kWordBits = 32;

  std::array<uint32_t, kBytes / sizeof(uint32_t)> words_{};
};

}  // namespace rezaz
