// The bench's videos beyond the ordinary, as a user takes them.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/test_support/camera_host_fixture.h"

namespace host {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

constexpr int kWidth = 1280, kHeight = 720;
constexpr size_t kPixels = size_t{1} * kWidth * kHeight;
constexpr size_t kFrameHeader = sizeof("FRAME\n") - 1;

using Videos = CameraHostTest;

TEST_F(Videos, SlowMotionHasEveryFrameOfItsBatchesAndAPreviewOfTheFirst) {
  ASSERT_EQ(Run("--device=bench -c2 -s yuv:1280x720,preview -s yuv:1280x720,video --high-speed=120 --skip=12 "
                "--frames=6 --results"),
            0)
      << errors_;
  EXPECT_EQ(errors_, "");
  EXPECT_THAT(Files(), testing::IsSupersetOf({"frame-0012-yuv.ppm", "frame-0016-yuv.ppm", "video-1.y4m"}));
  EXPECT_EQ(Files().count("frame-0013-yuv.ppm"), 0);

  const std::string video = Read("video-1.y4m");
  EXPECT_THAT(video, StartsWith("YUV4MPEG2 W1280 H720 F120:1 "));
  const size_t frame_size = kFrameHeader + kPixels * 3 / 2;
  const size_t first = video.find('\n') + 1;
  ASSERT_EQ(video.size(), first + 6 * frame_size);
  // The square moves, so no frame is there twice.
  for (int i = 1; i < 6; ++i) {
    EXPECT_NE(video.compare(first + i * frame_size, frame_size, video, first + (i - 1) * frame_size, frame_size), 0);
  }
  // A batch has one result.
  const std::string result = Read("frame-0015.txt");
  const size_t exposure = result.find("android.sensor.exposureTime=");
  ASSERT_NE(exposure, result.npos);
  EXPECT_LE(std::stoll(result.substr(result.find('=', exposure) + 1)), 1'000'000'000 / 120);
}

TEST_F(Videos, ADeepOneHas10BitsAndTheLightOfItsPreview) {
  ASSERT_EQ(Run("--device=bench -c2 -s yuv:1280x720,preview -s yuv:1280x720,video --skip=12 "
                "--set=com.vorivu.rezaz.FirstPartyCamera=1 --set=com.vorivu.rezaz.Vuzivaz64Request=1 "
                "--property=vendor.camera.bench.feature_revision=13"),
            0)
      << errors_;
  EXPECT_EQ(errors_, "");
  const std::string video = Read("video-1.y4m");
  const size_t first = video.find('\n') + 1;
  EXPECT_THAT(video.substr(0, first), HasSubstr(" C420p10 "));
  ASSERT_EQ(video.size(), first + kFrameHeader + kPixels * 3);

  const std::string preview = Read("frame-0012-yuv.ppm");
  const size_t pixels = preview.size() - 3 * kPixels;
  int values_between = 0;  // that 8 bits do not have
  double deep = 0, plain = 0;
  for (size_t i = 0; i < kPixels; ++i) {
    const auto byte = [](const std::string& text, size_t at) { return static_cast<uint8_t>(text[at]); };
    const size_t sample = first + kFrameHeader + 2 * i;
    const int value = byte(video, sample) | byte(video, sample + 1) << 8;
    ASSERT_LT(value, 1024);
    values_between += value % 4 != 0;
    deep += value / 4.;
    const size_t pixel = pixels + 3 * i;
    plain += 0.299 * byte(preview, pixel) + 0.587 * byte(preview, pixel + 1) + 0.114 * byte(preview, pixel + 2);
  }
  EXPECT_NEAR(deep / plain, 1, 0.1);
  EXPECT_GT(values_between, static_cast<int>(kPixels / 4));
}

// Though it is past the scalers, and the sensor sends the preview's shape.
TEST_F(Videos, ADeepOneShowsTheMiddleOfA4To3PreviewAtAnyZoom) {
  constexpr int kPreviewWidth = 640, kPreviewHeight = 480, kMargin = 60;  // above and below what the video shows
  for (const char* const zoom : {"1", "2"}) {
    SCOPED_TRACE(zoom);
    ASSERT_EQ(
        Run(std::string("--device=bench -c2 -s yuv:640x480,preview -s yuv:1280x720,video --skip=12 --zoom=") + zoom +
            " --set=com.vorivu.rezaz.FirstPartyCamera=1 --set=com.vorivu.rezaz.Vuzivaz64Request=1 "
            "--property=vendor.camera.bench.feature_revision=13 --property=vendor.camera.sim.texture=0"),
        0)
        << errors_;
    const std::string video = Read("video-1.y4m");
    const std::string preview = Read("frame-0012-yuv.ppm");
    const auto byte = [](const std::string& text, size_t at) { return static_cast<uint8_t>(text[at]); };
    const size_t samples = video.find('\n') + 1 + kFrameHeader;
    const size_t pixels = preview.size() - size_t{3} * kPreviewWidth * kPreviewHeight;
    double difference = 0;
    for (int y = 0; y < kHeight; y += 2) {
      for (int x = 0; x < kWidth; x += 2) {
        const size_t sample = samples + size_t{2} * (kWidth * y + x);
        const size_t pixel = pixels + size_t{3} * (kPreviewWidth * (y / 2 + kMargin) + x / 2);
        const double luma =
            0.299 * byte(preview, pixel) + 0.587 * byte(preview, pixel + 1) + 0.114 * byte(preview, pixel + 2);
        difference += std::abs(luma - (byte(video, sample) | byte(video, sample + 1) << 8) / 4.);
      }
    }
    EXPECT_LT(difference / (kPixels / 4.), 10);
  }
}

}  // namespace
}  // namespace host
