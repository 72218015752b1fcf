// The vocabulary of register maps. A block's map is a header of such constants beside its driver.
#pragma once

#include <cstdint>
#include <string_view>

namespace rezaz {

// One register, or a group of equal ones four bytes apart, of a block's register map:
//   inline constexpr RegisterDescriptor kSwReset{"gdc", "sw_reset", 0x10};
struct RegisterDescriptor {
  static constexpr uint32_t kNotPlaced = 0xFFFFFFFF;  // named by the map, absent from this chip

  std::string_view block;  // both texts are literals
  std::string_view name;
  uint32_t offset = kNotPlaced;  // bytes from the start of the block
  uint32_t count = 1;
  bool keep_for_debug = true;  // debug lists name it

  constexpr bool IsPlaced() const { return offset != kNotPlaced; }
  constexpr RegisterDescriptor operator[](uint32_t i) const {
    return {block, name, IsPlaced() ? offset + 4 * i : kNotPlaced, 1, keep_for_debug};
  }
};
using RegisterRef = RegisterDescriptor;  // one that a driver makes for a single access

// A bit field of a register. Fields compose a value: kWidth(1920) | kHeight(1080).
struct RegisterField {
  uint8_t first_bit = 0;
  uint8_t width = 32;

  constexpr uint32_t mask() const { return (width < 32 ? (1u << width) - 1 : ~0u) << first_bit; }
  constexpr uint32_t operator()(uint32_t value) const { return value << first_bit & mask(); }
  constexpr uint32_t Get(uint32_t word) const { return (word & mask()) >> first_bit; }
  constexpr void Set(uint32_t& word, uint32_t value) const { word = (word & ~mask()) | (*this)(value); }
};

// One row of a fixed register sequence.
struct RegisterValue {
  int32_t block = 0;
  RegisterDescriptor reg;
  uint32_t value = 0;
};

}  // namespace rezaz
