/*
 * Checks the compressor from outside by decoding its output, reading its EXIF data with exiftool
 * and searching its log. Most tests go through the Compress helper, which gives the controller a
 * large buffer and returns just the bytes it reports. The buffer test calls CompressImage
 * directly, because it has to control the exact size of the memory. Charts serve where the result
 * is compared with the input, and noise where a large output is needed.
 */
#include "rezaz/controllers/jpeg_compressor/sw_jpeg_compressor_controller.h"

#include <random>
#include <string>
#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/jpeg_compressor/compress_image.h"
#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using enum HalPixelFormat;
using enum ImageFormat::InterleavedChromaOrder;

std::shared_ptr<Image> Chart(Size size, HalPixelFormat format = YCBCR_420_888) {
  return MakeChartImage(*ImageFormat::Make(size, format));
}

// Compresses badly.
std::shared_ptr<Image> Noise(Size size) {
  std::shared_ptr<Image> image = Chart(size);
  const auto mapping = *image->GetSingleBuffer().Map(0, image->GetSizeInBytes(), BufferAccessMode::kWrite);
  // A default-seeded generator gives the same bytes on each run, so the compressed sizes are
  // repeatable.
  std::generate_n(mapping->GetData(), mapping->GetSize(), std::mt19937());
  return image;
}

StatusOr<std::string> Compress(const Image& image, const JpegCompressionOptions& options) {
  const auto buffer =
      std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), 1 << 20, BufferCompression::kNone, GetDoneFenceFactory());
  // The buffer of 1 MiB is far larger than the pictures need, so lack of space plays no part in
  // tests that use this.
  ASSIGN_OR_RETURN(const size_t size, SwJpegCompressorController().Compress(image, *buffer, options));
  return std::string(buffer->data(), buffer->data() + size);
}

class SwJpegCompressorTest : public ::testing::Test {
 protected:
  LogCapture log_;
};

TEST_F(SwJpegCompressorTest, EveryLayoutAndSizeComesOutCloseToItsInput) {
  // The first size fills whole MCUs, so no edge is repeated. The others need padding: 322 luma
  // samples grow to 328, and 335 to 336. The odd sizes also have chroma planes that do not halve
  // evenly.
  for (const Size size : {Size{320, 240}, Size{322, 242}, Size{321, 241}, Size{335, 231}}) {
    for (const StatusOr<ImageFormat>& format :
         {ImageFormat::Make(size, YCBCR_420_888, kCbCr), ImageFormat::Make(size, YCBCR_420_888, kCrCb),
          ImageFormat::Make(size, YV12), ImageFormat::Make(size, Y8), ImageFormat::Make(size, R_8)}) {
      ASSERT_OK(format);
      ASSERT_OK_AND_ASSIGN(const std::string jpeg, Compress(*MakeChartImage(*format), {.quality = 95}));
      EXPECT_GE(PsnrAgainstChart(jpeg, size), 40) << format->DebugStrVerbose();
      // Neither metadata nor a thumbnail was given, so there must be no segment at all.
      EXPECT_THAT(jpeg, Not(HasSubstr("Exif")));
    }
  }
}

TEST_F(SwJpegCompressorTest, RefusesWhatItCannotCompress) {
  // Chroma in two separate planes is accepted only as YV12, so the same arrangement under
  // YCBCR_420_888 has to be refused.
  const int32_t three_planes[] = {64 * 48, 64 * 24, 64 * 24};
  const auto planar = MakeChartImage(*ImageFormat::Make({64, 48}, YCBCR_420_888, std::nullopt, 64, three_planes));
  EXPECT_THAT(Compress(*planar, {.quality = 95}),
              StatusIs(StatusCode::kInvalidArgument, "Unhandled chroma component layout"));
  EXPECT_THAT(Compress(*Chart({64, 1}), {.quality = 95}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(Compress(*Chart({64, 48}, RAW16), {.quality = 95}),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("Unsupported image format")));
  // This and the next are the nearest values outside the range of 1 to 100.
  EXPECT_THAT(Compress(*Chart({64, 48}), {.quality = 0}), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(Compress(*Chart({64, 48}), {.quality = 101}), StatusIs(StatusCode::kOutOfRange));
  // An error of libjpeg itself.
  EXPECT_THAT(Compress(*Chart({65502, 2}), {.quality = 95}),
              StatusIs(StatusCode::kInternal, HasSubstr("Error compressing jpeg: Maximum supported image dimension")));
}

TEST_F(SwJpegCompressorTest, ABufferOfAnySizeGetsTheWholePictureOrAnErrorAndNothingBeyondItsEnd) {
  constexpr uint8_t kUntouched = 0xA5;
  // Two strips of three MCUs, which keeps the many compressions below quick.
  const std::shared_ptr<Image> image = Noise({48, 32});
  const std::vector<uint8_t> exif(100, 1);
  std::vector<uint8_t> whole(8192);
  ASSERT_OK_AND_ASSIGN(const size_t length, CompressImage(*image, 95, exif, whole, true));

  // Growing byte by byte, the buffer runs out at each possible place: in the size check, within a
  // strip, and in the margin before the finish.
  for (size_t size = 1; size <= length + 100; ++size) {
    // The 1024 bytes past the end keep their pattern unless something writes beyond the span.
    std::vector<uint8_t> memory(size + 1024, kUntouched);
    const StatusOr<size_t> result = CompressImage(*image, 95, exif, {memory.data(), size}, true);
    ASSERT_EQ(std::count(memory.begin() + size, memory.end(), kUntouched), 1024) << size;
    // At this size success is certain, as the whole output plus the margin of 100 fits. Somewhat
    // smaller ones may succeed too, since the finish writes part of `length` after the margin is
    // checked.
    if (size == length + 100) ASSERT_OK(result);
    if (!result.ok()) continue;
    ASSERT_EQ(*result, length);
    ASSERT_TRUE(std::equal(whole.begin(), whole.begin() + length, memory.begin())) << size;
  }
}

TEST_F(SwJpegCompressorTest, CarriesExifThumbnailAndColourProfile) {
  CameraMetadataImplementation metadata;
  // In nanoseconds, so 0.02 s, which exiftool shows as 1/50.
  UpdateMetadataOrDie(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{20'000'000}, &metadata);
  const std::shared_ptr<Image> thumbnail = Chart({160, 120});
  ASSERT_OK_AND_ASSIGN(
      const std::string jpeg,
      Compress(*Chart({320, 240}), {.quality = 95,
                                    .thumbnail = thumbnail.get(),
                                    .thumbnail_quality = 90,
                                    .exif_metadata = {{.request_metadata = &metadata, .result_metadata = &metadata}},
                                    .embed_icc_profile = true}));

  // The width must be that of the picture, 320, and not the thumbnail's 160. With -s3 only values
  // are printed, so a warning or an error would add a line.
  EXPECT_EQ(RunExiftool(jpeg, "-s3 -ExposureTime -ExifImageWidth -ProfileDescription -ProfileVersion -Warning -Error"),
            "1/50\n320\nsRGB IEC61966-2.1\n4.3.0\n");
  EXPECT_GE(PsnrAgainstChart(RunExiftool(jpeg, "-b -ThumbnailImage"), {160, 120}), 35);
}

TEST_F(SwJpegCompressorTest, AThumbnailThatIsTooLargeLosesQualityAndThenItsPlace) {
  const std::shared_ptr<Image> image = Chart({320, 240});
  const std::shared_ptr<Image> large = Noise({320, 240});
  // No metadata is given, so the Exif found below can only come from a thumbnail that fitted at a
  // lower quality.
  ASSERT_OK_AND_ASSIGN(std::string jpeg,
                       Compress(*image, {.quality = 95, .thumbnail = large.get(), .thumbnail_quality = 100}));
  EXPECT_THAT(log_.text(), HasSubstr("failed to compress at quality: 100"));
  EXPECT_THAT(jpeg, HasSubstr("Exif"));

  const std::shared_ptr<Image> huge = Noise({2048, 1536});
  ASSERT_OK_AND_ASSIGN(jpeg, Compress(*image, {.quality = 95, .thumbnail = huge.get(), .thumbnail_quality = 25}));
  // The comma keeps a quality such as 50 from matching. From 25 the last attempt is at 5.
  EXPECT_THAT(log_.text(), HasSubstr("failed to compress at quality: 5,"));
  EXPECT_THAT(jpeg, Not(HasSubstr("Exif")));
  // Losing the thumbnail must not harm the picture itself.
  EXPECT_GE(PsnrAgainstChart(jpeg, {320, 240}), 40);
}

}  // namespace
}  // namespace rezaz
