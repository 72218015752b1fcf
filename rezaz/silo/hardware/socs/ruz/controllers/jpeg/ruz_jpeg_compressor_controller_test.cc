#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/ruz_jpeg_compressor_controller.h"

#include <gmock/gmock.h>

#include <cmath>

#include "platform/android/properties.h"
#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using enum ImageFormat::InterleavedChromaOrder;
using testing::HasSubstr;

constexpr Size kSize = {202, 150};

class RuzJpegCompressorTest : public testing::Test {
 protected:
  // The error's text when it fails.
  std::string Compress(const ImageFormat& format, const JpegCompressionOptions& options, size_t room = 200'000) {
    const auto output = std::make_shared<HeapBuffer<char>>(Buffer::Sigil(), room, BufferCompression::kNone, nullptr);
    const StatusOr<size_t> length = compressor_.Compress(*MakeChartImage(format), *output, options);
    return length.ok() ? std::string(output->data(), *length) : length.status().ToString();
  }

  std::string Exif(const Settings& request, const Settings& result, std::string_view tags) {
    request.With(ANDROID_LENS_FOCAL_LENGTH, 4.38f).With(ANDROID_LENS_APERTURE, 1.7f);
    const JpegCompressionOptions options = {
        .quality = 80,
        .exif_metadata = {{.request_metadata = request.metadata.get(), .result_metadata = result.metadata.get()}},
        .embed_icc_profile = true};
    return RunExiftool(Compress(Yuv420(kSize), options), "-n -T " + std::string(tags));
  }

  RuzJpegCompressorController compressor_;
};

TEST_F(RuzJpegCompressorTest, ReadsEveryLayoutThroughItsPadding) {
  for (const ImageFormat& format : {*ImageFormat::Make(kSize, {YCBCR_420_888, 128}, kCbCr), Yuv420(kSize, kCrCb),
                                    *ImageFormat::Make(kSize, {YCBCR_420_888, 64, 2}), *ImageFormat::Make(kSize, YV12),
                                    *ImageFormat::Make(kSize, {R_8, 128})}) {
    EXPECT_GT(PsnrAgainstChart(Compress(format, {.quality = 95}), kSize), 35) << format.DebugStr();
  }
}

TEST_F(RuzJpegCompressorTest, EmbedsTheThumbnail) {
  const auto thumbnail = MakeChartImage(Yuv420({96, 72}));
  const std::string jpeg =
      Compress(Yuv420(kSize), {.quality = 80, .thumbnail = thumbnail.get(), .thumbnail_quality = 95});
  EXPECT_GT(PsnrAgainstChart(RunExiftool(jpeg, "-b -ThumbnailImage"), {96, 72}), 30);
}

TEST_F(RuzJpegCompressorTest, WritesWhatRequestAndResultSay) {
  const Settings request = Settings()
                               .With(ANDROID_JPEG_ORIENTATION, 270)
                               .With(ANDROID_JPEG_GPS_COORDINATES, std::array{-33.8568, 151.2153, -12.4})
                               .With(ANDROID_JPEG_GPS_TIMESTAMP, int64_t{86'400 + 3661});
  const Settings result = Settings()
                              .With(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{5'000'000'000})
                              .With(ANDROID_SENSOR_SENSITIVITY, 400)
                              .With(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 200);
  EXPECT_EQ(Exif(request, result, "-Orientation -ExposureTime -ISO -FocalLength -Flash -Make -ProfileClass"),
            "8\t5\t800\t4.38\t32\tCAM_YY\tmntr\n");
  EXPECT_EQ(Exif(request, result, "-GPSLatitude -GPSLongitude -GPSAltitude -GPSDateTime"),
            "-33.8568\t151.2153\t-12\t1970:01:02 01:01:01Z\n");
}

TEST_F(RuzJpegCompressorTest, LeavesOutAPositionThatMakesNoSense) {
  for (const auto& position : {std::array<double, 3>{NAN, 0, 0}, {0, INFINITY, 0}, {0, 0, 1e10}, {1e9, 0, 0}}) {
    EXPECT_EQ(Exif(Settings().With(ANDROID_JPEG_GPS_COORDINATES, position), {}, "-Make -GPSLatitude"), "CAM_YY\t-\n");
  }
}

TEST_F(RuzJpegCompressorTest, RefusesWhatItCannotDoAndWorksAfterwards) {
  const auto other_order = MakeChartImage(Yuv420({96, 72}, kCbCr));
  const ImageFormat format = Yuv420(kSize, kCrCb);
  EXPECT_THAT(Compress(format, {.quality = 101}), HasSubstr("Quality: 101"));
  EXPECT_THAT(Compress(*ImageFormat::Make(kSize, {YCBCR_420_888, 512}), {.quality = 90}), HasSubstr("padding of 310"));
  EXPECT_THAT(Compress(format, {.quality = 90, .thumbnail = other_order.get(), .thumbnail_quality = 90}),
              HasSubstr("must have the same format"));
  EXPECT_THAT(Compress(format, {.quality = 90}, 1000), HasSubstr("Compression failed"));
  {
    const platform::ScopedProperty fault("vendor.camera.sim.jpeg_encoder_fault", "1");
    EXPECT_THAT(Compress(format, {.quality = 90}), HasSubstr("Compression failed"));
  }
  EXPECT_GT(PsnrAgainstChart(Compress(format, {.quality = 90}), kSize), 30);
}

}  // namespace
}  // namespace rezaz
