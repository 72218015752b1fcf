#include "rezaz/memory/make_image.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::StartsWith;

TEST(MakeImageTest, ChecksTheBuffersAgainstTheFormat) {
  HeapAllocator heap("heap");
  const auto small = Produce(heap, HeapBytes(79));
  const ImageFormat split = *ImageFormat::Make({64, 4}, {HalPixelFormat::YCBCR_420_888, std::nullopt, 2});
  EXPECT_THAT(MakeImage(split, {}, {nullptr}), StatusIs(StatusCode::kInvalidArgument, StartsWith("Wrong number")));
  EXPECT_THAT(MakeImage(split, {}, {small, nullptr}, /*skip_size_check=*/true),
              StatusIs(StatusCode::kInvalidArgument, "buffers[1] is nullptr"));
  EXPECT_THAT(MakeRaw10Image({16, 4}, {}, small),
              StatusIs(StatusCode::kInvalidArgument, "buffers[0] size: 79 is smaller than expected size: 80"));
  EXPECT_THAT(MakeRaw10Image({-1, 4}, {}, small), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_OK(MakePrivateFormatImage({6, 2}, {}, small));

  ASSERT_OK_AND_ASSIGN(const auto yuv, MakeYuv420Image({16, 4}, {}, small, /*skip_size_check=*/true, std::nullopt, 64));
  EXPECT_EQ(yuv->format().GetInterleavedChromaOrder(), ImageFormat::InterleavedChromaOrder::kCrCb);
  EXPECT_EQ(yuv->GetSizeInBytes(), 384U);
}

}  // namespace
}  // namespace rezaz
