/*
 * Traces constants to show that a field write leaves the other bits of a word alone and drops the
 * value bits that do not fit.
 */
#include "rezaz/api/util/bit_field.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(BitFieldTest, ChangesOnlyTheBitsOfTheField) {
  uint32_t word = 0x51234567;
  SetBits32<28, 4>(&word, 0xAB);
  EXPECT_EQ(word, 0xB1234567);
  SetFlag32<31>(&word, false);
  EXPECT_EQ(word, 0x31234567);
  // The low byte of -2 is 0xFE, which fills bits 4 to 11.
  SetBits32<4, 8>(&word, -2);
  EXPECT_EQ(word, 0x31234FE7);
  EXPECT_EQ((GetBits32<8, 12>(&word)), 0x34F);
  SetBits32<0, 32>(&word, 0x80000001);
  EXPECT_EQ((GetBits32<0, 32>(&word)), 0x80000001);

  uint64_t wide = ~uint64_t{0};
  SetBits64<19, 16>(&wide, 0x10000);
  EXPECT_EQ(wide, 0xFFFFFFF80007FFFF);
}

}  // namespace
}  // namespace rezaz
