/*
 * Checks the byte layout in both directions and that a buffer one byte short is refused.
 */
#include "rezaz/api/tuning/glidder_mode_data.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(GlidderModeDataTest, IsExactlyFourLittleEndianWords) {
  const std::array<uint8_t, 16> bytes = {5, 0, 0, 0, 1, 2, 0, 0, 0, 0, 0, 0, 7};
  const GlidderModeData data = *GlidderModeData::FromByteBuffer(bytes);
  EXPECT_EQ(data.mode, 5U);
  // The bytes 1, 2, 0, 0 give 0x201, lowest first. The 7 is byte 12, where the last word starts.
  EXPECT_EQ(data.settings, (std::array<uint32_t, 3>{0x201, 0, 7}));
  EXPECT_EQ(data.ToByteBuffer(), bytes);
  EXPECT_FALSE(GlidderModeData::FromByteBuffer(Span<const uint8_t>(bytes).first(15)).ok());
}

}  // namespace
}  // namespace rezaz
