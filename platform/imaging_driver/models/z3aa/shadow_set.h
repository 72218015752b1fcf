// One bank of the statistics engine's registers, read field by field.
#pragma once

#include <array>
#include <cstdint>

#include "platform/imaging_driver/z3aa_registers.h"

namespace imaging_driver::z3aa {

// Bits from the start of its group; they may run on into the next word. GroupView reads fields of up to 32 bits, so not
// kActiveIfs.
struct Field {
  int bit = 0;
  int width = 0;
  int stride = 0;  // of an array
  bool is_signed = false;
};

class GroupView {
 public:
  explicit GroupView(const uint32_t* words) : words_(words) {}

  int operator()(Field field, int index = 0) const {
    const int bit = field.bit + index * field.stride;
    const uint64_t pair = words_[bit / 32] | uint64_t{words_[bit / 32 + 1]} << 32;
    const uint64_t sign = field.is_signed ? uint64_t{1} << (field.width - 1) : 0;
    return static_cast<int>((((pair >> bit % 32) & ((uint64_t{1} << field.width) - 1)) ^ sign) - sign);
  }
  uint32_t Word(Field field, int index = 0) const { return static_cast<uint32_t>((*this)(field, index)); }

 private:
  const uint32_t* words_;
};

struct ShadowSet {
  GroupView operator[](uint32_t group) const { return GroupView(&words[group / sizeof(uint32_t)]); }

  std::array<uint32_t, kBankSize / sizeof(uint32_t)> words = {};
};

}  // namespace imaging_driver::z3aa
