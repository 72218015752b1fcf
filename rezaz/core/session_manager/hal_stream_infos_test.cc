#include "rezaz/core/session_manager/hal_stream_infos.h"

#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/image/usage.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

HwlStreamInfo Stream(uint64_t usage, bool is_hdr = false, int32_t width = 3840, int32_t height = 2160) {
  return {.stream_type = rezaz_api::StreamType::kOutput,
          .usage = usage,
          .format = IMPLEMENTATION_DEFINED,
          .width = width,
          .height = height,
          .dynamic_range_profile =
              is_hdr ? rezaz_api::DynamicRangeProfile::kHlg10 : rezaz_api::DynamicRangeProfile::kStandard};
}

TEST(HalStreamInfosTest, ChoosesTheFormatByUsageDepthRateAndProperty) {
  constexpr uint64_t kVideo = kUsageVideoEncoder;
  const struct {
    HwlStreamInfo stream;
    float fps;
    bool variants;
    const char* property;
    HalPixelFormat expected;
  } kCases[] = {
      {Stream(kUsageGpuTexture), 30, true, "0", YCBCR_420_888},
      {Stream(kUsageGpuTexture, true), 30, true, "1", YCBCR_P010},
      {Stream(kVideo), 30, true, "", YCBCR_420_HBWC},
      {Stream(kVideo), 60, true, "", YCBCR_420_HBWC_L64},
      {Stream(kVideo), 60, false, "3", YCBCR_420_HBWC},
      {Stream(kVideo), 60, true, "3", YCBCR_420_HBWC_L96},
      {Stream(kVideo), 60, true, "-1", YCBCR_420_VIDEO},
      {Stream(kVideo | kUsageCpuReadOften), 60, true, "2", YCBCR_420_VIDEO},
      {Stream(kVideo, true), 30, true, "", YCBCR_10_HBWC_L96},
      {Stream(kVideo, true), 30, true, "7", YCBCR_P010},
  };
  for (const auto& c : kCases) {
    const platform::ScopedProperty sdr("vendor.camera.debug.video_8bit_format", c.property);
    const platform::ScopedProperty hdr("vendor.camera.debug.video_10bit_format", c.property);
    std::vector streams = {c.stream};
    const auto infos = DeriveHalStreamInfos(streams, rezaz_api::Range<float>{15, c.fps}, c.variants);
    EXPECT_EQ(infos[0].override_format, c.expected) << "case " << &c - kCases;
    EXPECT_EQ(streams[0].format, c.expected);
  }
}

TEST(HalStreamInfosTest, OneProtectedStreamProtectsAndLimitsAll) {
  std::vector streams = {Stream(kUsageProtected | kUsageGpuTexture | kUsageDisplay, false, 1920, 1080),
                         Stream(kUsageGpuTexture, false, 640, 480), Stream(kUsageGpuTexture, false, 8000, 6000),
                         Stream(0)};
  const auto infos = DeriveHalStreamInfos(streams, std::nullopt, false);
  EXPECT_EQ(infos[0].producer_usage & ~kUsageNoCompression, 0xa0u);
  EXPECT_EQ(infos[3].producer_usage & ~kUsageNoCompression, 0x1a0u);
  EXPECT_EQ((std::vector{infos[0].max_buffers, infos[1].max_buffers, infos[2].max_buffers, infos[3].max_buffers}),
            (std::vector{2, 25, 1, 5}));
}

}  // namespace
}  // namespace rezaz
