#include "rezaz/api/image/hal_pixel_format.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

using enum HalPixelFormat;
using enum BufferCompression;

TEST(HalPixelFormatTest, CompressionLeadsThereAndBack) {
  for (const HalPixelFormat plain : {YCBCR_420_888, YCBCR_10_PACKED, RAW16, RAW12}) {
    for (const BufferCompression compression : {kHbwcLossless, kHbwcLossy64, kHbwcLossy96, kHbwcLossy128}) {
      const HalImageFormat format(plain, 128, 1);
      const HalImageFormat compressed = ToCompressedFormat(format, compression);
      SCOPED_TRACE(compressed.ToString());
      EXPECT_EQ(CompressedFormatToNonCompressedFormat(compressed), format);
      EXPECT_EQ(IsHbwcFormat(compressed.GetHalPixelFormat()), plain != RAW12 || compression != kHbwcLossless);
      EXPECT_EQ(IsRawFormat(compressed.GetHalPixelFormat()), IsRawFormat(plain));
      if (compression == kHbwcLossy64 || compression == kHbwcLossy96) {
        EXPECT_EQ(HalPixelFormatToBufferCompression(compressed.GetHalPixelFormat()), compression);
      }
    }
  }
  EXPECT_EQ(ToCompressedFormat(YCBCR_420_888, kHbwcLossy128), YCBCR_420_HBWC_L64);
  EXPECT_EQ(ToCompressedFormat(RAW10, kHbwcLossless), RAW10);
}

TEST(HalPixelFormatTest, AnUnknownNumberIsNothingInParticular) {
  const auto unknown = static_cast<HalPixelFormat>(0x999);
  EXPECT_EQ(FormatToString(unknown), "0x00000999");
  EXPECT_FALSE(IsYuvFormat(unknown) || IsRawFormat(unknown) || IsCompressedFormat(unknown));
  EXPECT_EQ(CompressedFormatToNonCompressedFormat(unknown), unknown);
}

}  // namespace
}  // namespace rezaz
