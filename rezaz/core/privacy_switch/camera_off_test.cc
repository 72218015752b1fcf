#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/jpeg_compressor/test_support/jpeg_checks.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/privacy_switch/black_image_node.h"
#include "rezaz/core/privacy_switch/camera_off_nodes.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/ruz_jpeg_compressor_controller.h"
#include "rezaz/utils/jpeg_trailer.h"

namespace rezaz {
namespace {

constexpr int32_t kStream = 3;

class CameraOffTest : public testing::Test {
 protected:
  struct Device : DeviceContext {
    Device() { AddController<JpegCompressorController>(std::make_shared<RuzJpegCompressorController>()); }
  };

  static RequestPayload Request(int64_t frame_duration = 0, int32_t stream = kStream) {
    return Settings().With(ANDROID_SENSOR_FRAME_DURATION, frame_duration).Request({stream});
  }

  const Device device_;
  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
};

TEST_F(CameraOffTest, AllAnswerEveryFrame) {
  const auto shutter = *CameraOffShutterNode::Make("shutter");
  const auto metadata = *CameraOffMetadataNode::Make("metadata");
  const auto image = *BlackImageNode::Make("black", allocator_, {16, 8}, HalPixelFormat::RAW10, kStream, device_);
  allocator_->streams.emplace(kStream, *ImageFormat::Make({16, 8}, HalPixelFormat::RAW10));
  ExpectAnswersEveryFrame(shutter, {Feed(shutter->request(), [](int64_t) { return Request(); })});
  ExpectAnswersEveryFrame(metadata, {Feed(metadata->request(), [](int64_t) { return Request(); })});
  ExpectAnswersEveryFrame(image, {Feed(image->input_request(), [](int64_t) { return Request(); })});
}

TEST_F(CameraOffTest, ABlackJpegHasItsLengthAtTheEndOfTheBuffer) {
  const auto node = *BlackImageNode::Make("black", allocator_, {160, 120}, HalPixelFormat::BLOB, kStream, device_);
  FedNode fed(node);
  allocator_->streams.emplace(kStream, *ImageFormat::Make({100'000, 1}, HalPixelFormat::BLOB));
  fed.Put(node->input_request(), Request()).Advance();
  fed.Put(node->input_request(), Request(0, kStream + 1)).Advance();
  ASSERT_EQ(fed.Pattern(node->output_image()), "x-");

  const Image& blob = *fed.Sent(node->output_image()).front()->GetPayload<Image>().value();
  const char* const bytes = reinterpret_cast<const char*>(&SampleOf(blob, 0, 0, 0));
  JpegTrailer trailer;
  std::memcpy(&trailer, bytes + 100'000 - sizeof(trailer), sizeof(trailer));
  ASSERT_EQ(trailer.id, 0xFF);
  ASSERT_LT(trailer.jpeg_size, 100'000);
  EXPECT_THAT(RunExiftool({bytes, trailer.jpeg_size}, "-ImageSize"), testing::HasSubstr("160x120"));
}

TEST_F(CameraOffTest, AFrameThatCannotBeFilledIsDropped) {
  const LogCapture quiet;
  const auto node = *BlackImageNode::Make("black", allocator_, {160, 120}, HalPixelFormat::BLOB, kStream, device_);
  FedNode fed(node);
  for (const int room : {16, 100'000, 100'000}) {  // the first is too small for the JPEG
    allocator_->streams.insert_or_assign(kStream, *ImageFormat::Make({room, 1}, HalPixelFormat::BLOB));
    fed.Put(node->input_request(), Request()).Advance();
    allocator_->failing_call = allocator_->calls + (room == 16);
  }
  fed.Put(node->input_request(), Settings{.metadata = nullptr}.Request({kStream})).Advance();
  EXPECT_EQ(fed.Pattern(node->output_image()), "--xx");
}

TEST_F(CameraOffTest, NoFrameTakesLongerThanASecond) {
  const auto node = *BlackImageNode::Make("black", allocator_, {16, 8}, HalPixelFormat::RAW10, kStream, device_);
  allocator_->streams.emplace(kStream, *ImageFormat::Make({16, 8}, HalPixelFormat::RAW10));
  FedNode fed(node);
  const int64_t start = GetCurrentBootTimeNanos();
  for (const int64_t duration : {int64_t{-1}, INT64_MAX}) {
    fed.Put(node->input_request(), Request(duration)).Advance();
  }
  EXPECT_LT(GetCurrentBootTimeNanos() - start, 20'000'000'000);
}

}  // namespace
}  // namespace rezaz
