#include "rezaz/core/jpeg_compressor/jpeg_compressor_node.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/ruz_jpeg_compressor_controller.h"
#include "rezaz/utils/jpeg_trailer.h"

namespace rezaz {
namespace {

constexpr int32_t kStream = 3;
constexpr Size kSize = {160, 120};

class JpegCompressorNodeTest : public testing::Test {
 protected:
  void Make(const JpegCompressorNodeOptions& options) {
    const auto compressor = std::make_shared<RuzJpegCompressorController>();
    node_ = std::make_shared<JpegCompressorNode>(
        "jpeg", compressor, std::make_shared<UltraHdrEncoderController>(compressor), allocator_, kStream, options);
    SetBufferSize(100'000);
  }
  void SetBufferSize(size_t bytes) {
    allocator_->streams[kStream] = *ImageFormat::Make(Size(bytes, 1), HalPixelFormat::BLOB);
  }

  static RequestPayload Request(uint8_t quality = 95, const std::vector<int32_t>& thumbnail = {}) {
    return Settings()
        .With(ANDROID_JPEG_QUALITY, quality)
        .With(ANDROID_JPEG_THUMBNAIL_SIZE, thumbnail)
        .With(ANDROID_LENS_FOCAL_LENGTH, 4.f)
        .With(ANDROID_LENS_APERTURE, 2.f)
        .Request({kStream});
  }
  static Metadata Result() { return {CameraId(), Settings().metadata}; }

  // As long as the trailer says; empty for a drop.
  std::string Take(FedNode& fed, uint8_t quality = 95, const std::vector<int32_t>& thumbnail = {}) {
    fed.Put(node_->request(), Request(quality, thumbnail)).Put(node_->metadata(), Result());
    fed.Put(node_->image(), image_).Advance();
    const Image* const blob = fed.Last<Image>(node_->jpeg());
    if (blob == nullptr) return {};
    const char* const bytes = reinterpret_cast<const char*>(&SampleOf(*blob, 0, 0, 0));
    JpegTrailer trailer;
    std::memcpy(&trailer, bytes + blob->GetSizeInBytes() - sizeof(trailer), sizeof(trailer));
    EXPECT_EQ(trailer.id, 0xFF);
    return {bytes, trailer.jpeg_size};
  }

  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  std::shared_ptr<Image> image_ = Chart(Yuv420(kSize, ImageFormat::InterleavedChromaOrder::kCbCr));
  std::shared_ptr<JpegCompressorNode> node_;

  static std::shared_ptr<Image> Chart(const ImageFormat& format) {
    const std::shared_ptr<Image> image = MakeChartImage(format);
    image->SignalFences(OkStatus());
    return image;
  }

  static void FillWithNoise(Image& image) {
    std::minstd_rand random;
    std::generate_n(&SampleOf(image, 0, 0, 0), image.GetSizeInBytes(), [&] { return random() >> 8; });
  }
};

TEST_F(JpegCompressorNodeTest, AJpegMustEndBeforeTheTrailer) {
  Make({});
  FedNode fed(node_);
  const std::string jpeg = Take(fed, 90);
  ASSERT_TRUE(jpeg.ends_with("\xFF\xD9"));
  SetBufferSize(jpeg.size() + sizeof(JpegTrailer) - 1);
  EXPECT_EQ(Take(fed, 90), "");
  EXPECT_FALSE(allocator_->buffers.back()->WaitForDone(ZeroDuration()).value().ok());
  allocator_->failing_call = allocator_->calls + 1;
  EXPECT_EQ(Take(fed, 90), "");
  SetBufferSize(jpeg.size() + sizeof(JpegTrailer));
  EXPECT_GT(PsnrAgainstChart(Take(fed, 90), kSize), 33);
}

// The framework's buffer is as large as the picture before its compression.
TEST_F(JpegCompressorNodeTest, NoiseThatTheBestQualityMakesTooLargeIsKeptAtALowerOne) {
  image_ = Chart(Yuv420({640, 480}, ImageFormat::InterleavedChromaOrder::kCbCr));
  FillWithNoise(*image_);
  for (const bool is_ultrahdr : {false, true}) {
    Make({.enable_gainmap = is_ultrahdr});
    SetBufferSize(image_->GetSizeInBytes());
    FedNode fed(node_);
    if (is_ultrahdr) {
      fed.Put(node_->gainmap(), Chart(*ImageFormat::Make({160, 120}, HalPixelFormat::R_8)))
          .Put(node_->gainmap_metadata(), GainmapMetadata());
    }
    EXPECT_EQ(RunExiftool(Take(fed, 100), "-T -ImageSize"), "640x480\n") << is_ultrahdr;
  }
}

TEST_F(JpegCompressorNodeTest, AQualityOutOfRangeIs90) {
  Make({});
  FedNode fed(node_);
  EXPECT_EQ(Take(fed, 0).size(), Take(fed, 90).size());
  EXPECT_EQ(Take(fed, 101).size(), Take(fed, 90).size());
  EXPECT_LT(Take(fed, 50).size(), Take(fed, 90).size());
}

TEST_F(JpegCompressorNodeTest, UltraHdrHoldsThePictureItsThumbnailAndTheGainMap) {
  Make({.enable_gainmap = true});
  FedNode fed(node_);
  const auto hlg = Chart(Yuv420({96, 72}, ImageFormat::InterleavedChromaOrder::kCrCb));
  for (int y = 0; y < 72; ++y) {
    for (int x = 0; x < 96; ++x) SampleOf(*hlg, 0, x, y) /= 2;
  }
  fed.Put(node_->thumbnail(), hlg)
      .Put(node_->gainmap(), Chart(*ImageFormat::Make({40, 30}, HalPixelFormat::R_8)))
      .Put(node_->gainmap_metadata(), GainmapMetadata());
  const std::string file = Take(fed);
  EXPECT_GT(PsnrAgainstChart(file, kSize), 35);
  EXPECT_GT(PsnrAgainstChart(RunExiftool(file, "-b -ThumbnailImage"), {96, 72}), 30);
  EXPECT_GT(PsnrAgainstChart(RunExiftool(file, "-b -MPImage2"), {40, 30}), 28);
  EXPECT_EQ(Take(fed), "") << "without its gain map";
}

TEST_F(JpegCompressorNodeTest, AThumbnailThatIsLargerThanAskedIsShrunk) {
  Make({});
  FedNode fed(node_);
  fed.Put(node_->thumbnail(), Chart(Yuv420({96, 72}, ImageFormat::InterleavedChromaOrder::kCbCr)));
  EXPECT_GT(PsnrAgainstChart(RunExiftool(Take(fed, 95, {94, 70}), "-b -ThumbnailImage"), {94, 70}), 20);
}

TEST_F(JpegCompressorNodeTest, ASmallUltraHdrPictureKeepsAThumbnailThatIsLargerThanItself) {
  Make({.enable_gainmap = true});
  FedNode fed(node_);
  constexpr Size kSmall = {80, 60};
  image_ = Chart(Yuv420(kSmall, ImageFormat::InterleavedChromaOrder::kCbCr));
  FillWithNoise(*image_);
  fed.Put(node_->thumbnail(), Chart(Yuv420({256, 192}, ImageFormat::InterleavedChromaOrder::kCbCr)))
      .Put(node_->gainmap(), Chart(*ImageFormat::Make({40, 30}, HalPixelFormat::R_8)))
      .Put(node_->gainmap_metadata(), GainmapMetadata());
  const std::string file = Take(fed);
  EXPECT_GT(RunExiftool(file, "-b -ThumbnailImage").size(), image_->GetSizeInBytes());
}

TEST_F(JpegCompressorNodeTest, AnswersEveryFrame) {
  Make({.use_early_metadata = true, .enable_cam_data_dump = true});
  ExpectAnswersEveryFrame(node_, {Feed(node_->request(), [](int64_t) { return Request(); }),
                                  Feed(node_->dump_request(), [](int64_t) { return Request(); }),
                                  Feed(node_->metadata(), [](int64_t) { return Result(); }),
                                  Feed(node_->early_metadata(), [](int64_t) { return Result(); }),
                                  Feed(node_->image(), [&](int64_t) { return image_; })});
}

}  // namespace
}  // namespace rezaz
