#include "rezaz/api/image/image_pyramid.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

TEST(ImagePyramidTest, SpansFollowEachOtherAndCompleteOneByOne) {
  HeapAllocator heap("heap");
  const HalImageFormat format(HalPixelFormat::Y8, 4);
  const auto buffer = Produce(heap, HeapBytes(32));  // 5 x 3 and 3 x 2, in rows of 8 and 4 bytes
  EXPECT_THAT(ImagePyramid::MakeFromSpans(1, 3, {9, 5}, buffer, format), StatusIs(StatusCode::kOutOfRange));
  ASSERT_OK_AND_ASSIGN(const auto pyramid, ImagePyramid::MakeFromSpans(1, 2, {9, 5}, buffer, format));
  ASSERT_OK_AND_ASSIGN(const auto top, pyramid->GetImageForLevel(2));
  EXPECT_EQ(top->GetSize(), (Size{3, 2}));
  EXPECT_EQ(AddressOf(top->GetSingleBuffer()), AddressOf(*buffer) + 24);
  EXPECT_EQ(image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel({9, 5}, 1, 4, 8, 2), 48);

  top->Signal(OkStatus());
  EXPECT_FALSE(pyramid->IsSignaled());
  (*pyramid->GetBufferForLevel(1))->Signal(AbortedError("dropped"));
  EXPECT_THAT(Fence::GetStatus(*pyramid), StatusIs(StatusCode::kAborted));
}

TEST(ImagePyramidTest, SaysWhatALevelLacks) {
  ASSERT_OK_AND_ASSIGN(const auto pyramid,
                       ImagePyramid::Make(1, 2, {8, 8}, {nullptr, std::make_shared<VirtualBuffer>()}));
  EXPECT_THAT(pyramid->GetBufferForLevel(0), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(pyramid->GetBufferForLevel(1), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(pyramid->GetImageForLevel(2), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_TRUE(pyramid->IsSignaled());
}

}  // namespace
}  // namespace rezaz
