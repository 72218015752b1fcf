/*
 * Checks the conversions in both directions where there are two, and what a refused value leaves
 * behind. Outputs are preset to values that the conversion would not give, so that a missing or an
 * unwanted write shows.
 */
#include "rezaz_hwl/conversion/type_conversions.h"

#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

using android::ui::Dataspace;
using android::ui::PixelFormat;

TEST(TypeConversionsTest, ExactlyTheRequestableFormatsComeBackAsTheyWent) {
  LogCapture quiet;
  std::vector<int> accepted;
  // The range also covers framework numbers that the table knows but does not take from
  // applications, such as 291 and 774.
  for (int number = -1; number < 1000; ++number) {
    HalPixelFormat format;
    if (ConvertPixelFormatFromZch(PixelFormat{number}, &format) != OK) continue;
    accepted.push_back(number);
    PixelFormat back;
    // Starts at 1 so that the 0 below must have been written.
    uint32_t compression = 1;
    ASSERT_EQ(ConvertPixelFormatToZch(format, &back, &compression), OK);
    EXPECT_EQ(back, PixelFormat{number});
    EXPECT_EQ(compression, 0u);
  }
  EXPECT_EQ(accepted, (std::vector{3, 32, 33, 34, 35, 37, 38, 54}));
}

TEST(TypeConversionsTest, OwnFormatsBecomeFrameworkFormatsWithCompression) {
  // The last case passes the framework's 774 as a program format. It is refused: the format keeps
  // its -1, but the compression is still cleared to 0.
  const struct {
    uint32_t format;
    status_t status;
    int32_t zch_format;
    uint32_t compression;
  } kCases[] = {{0x40000021, OK, 35, 9}, {0x40000022, OK, 54, 6}, {0x40000032, OK, 774, 0},
                {769, OK, 291, 0},       {370, OK, 370, 0},       {774, -EINVAL, -1, 0}};
  for (const auto& c : kCases) {
    PixelFormat format{-1};
    uint32_t compression = 1;
    EXPECT_EQ(ConvertPixelFormatToZch(HalPixelFormat{c.format}, &format, &compression), c.status) << c.format;
    EXPECT_EQ(format, PixelFormat{c.zch_format}) << c.format;
    EXPECT_EQ(compression, c.compression) << c.format;
  }
}

TEST(TypeConversionsTest, DataSpacesComeBackInTheirPresentForm) {
  // 257, 260 and 513 are legacy numbers and come back as colour bits. The last case has bit 30
  // set, outside the three fields, and loses it; its fields hold the highest accepted values, 11,
  // 8 and 3.
  const std::pair<int32_t, int32_t> kCases[] = {
      {0, 0},
      {1, 1},
      {0x1000, 0x1000},
      {0x1005, 0x1005},
      {0x08C20000, 0x08C20000},
      {257, 0x08C20000},
      {260, 0x10C10000},
      {513, 0x08810000},
      {0x5A0B0000, 0x1A0B0000},
  };
  for (const auto& [given, expected] : kCases) {
    DataSpace converted;
    Dataspace back;
    ASSERT_EQ(ConvertDataSpaceFromZch(Dataspace{given}, &converted), OK) << given;
    ASSERT_EQ(ConvertDataSpaceToZch(converted, &back), OK) << given;
    EXPECT_EQ(back, Dataspace{expected}) << given;
  }
}

TEST(TypeConversionsTest, UnknownDataSpacesLeaveTheOutputAlone) {
  const DataSpace before = rezaz_api::CustomDataSpace::kDynamicDepth;
  // 2 and 0x1002 have no colour bits and no row. The others each put one field a single step above
  // its highest value.
  for (const int32_t bad : {2, 0x1002, 12 << 16, 9 << 22, 4 << 27}) {
    DataSpace converted = before;
    EXPECT_EQ(ConvertDataSpaceFromZch(Dataspace{bad}, &converted), -EINVAL) << bad;
    EXPECT_EQ(converted, before);
  }
  Dataspace out = Dataspace::SENSOR;
  EXPECT_EQ(ConvertDataSpaceToZch(before, &out), -EINVAL);
  // The range is packed last, so here two fields have already succeeded when the third is refused.
  EXPECT_EQ(ConvertDataSpaceToZch(rezaz_api::ColorSpace{.range = rezaz_api::ColorSpace::Range{4}}, &out), -EINVAL);
  EXPECT_EQ(out, Dataspace::SENSOR);
}

TEST(TypeConversionsTest, VendorUseCasesFollowThePlatformOnes) {
  EXPECT_EQ(ConvertStreamUseCaseFromZch(0x10001), rezaz_api::StreamUseCase::kVendor1);
  EXPECT_EQ(ConvertStreamUseCaseFromZch(7), rezaz_api::StreamUseCase::kDefault);
}

}  // namespace
}  // namespace rezaz
