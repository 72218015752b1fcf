#include "rezaz/api/memory/image.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

ImageFormat TwoBuffers() { return *ImageFormat::Make({16, 4}, {HalPixelFormat::YCBCR_420_888, std::nullopt, 2}); }

TEST(ImageTest, IsDoneWhenAllBuffersAreAndKeepsTheFirstError) {
  HeapAllocator heap("heap");
  ASSERT_OK_AND_ASSIGN(const auto image, AllocateImage(heap, GetSoftwareFenceFactory(), {},
                                                       AllocationSpec(TwoBuffers(), kAllocHeap), {}));
  image->buffers()[1]->Signal(DataLossError("chroma"));
  EXPECT_FALSE(image->IsSignaled());
  Image(*image).Signal(OkStatus());
  EXPECT_EQ(Fence::GetStatus(*image), DataLossError("chroma"));
}

TEST(ImageTest, NeedsAFormatAndItsBuffers) {
  HeapAllocator heap("heap");
  const auto buffer = Produce(heap, HeapBytes(64));
  EXPECT_THAT(Image::Make(TwoBuffers(), {}, {buffer}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(Image::Make(TwoBuffers(), {}, {buffer, nullptr}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(AllocateImage(heap, {}, HeapBytes(64), {}), StatusIs(StatusCode::kInvalidArgument));
}

TEST(ImageTest, MapsOnlyBuffersThatHoldTheFormat) {
  HeapAllocator heap("heap");
  const auto luma = Produce(heap, HeapBytes(64));
  const auto chroma = Produce(heap, HeapBytes(32));
  EXPECT_THAT(Image::MappedImage::Make(**Image::Make(TwoBuffers(), {}, {chroma, luma})),
              StatusIs(StatusCode::kOutOfRange));

  ASSERT_OK_AND_ASSIGN(const auto mapped, Image::MappedImage::Make(**Image::Make(TwoBuffers(), {}, {luma, chroma})));
  ASSERT_OK_AND_ASSIGN(const MappedComponent cb, GetComponentFor(*mapped, ImageFormat::ComponentContent::kCb));
  EXPECT_EQ(cb.address, AddressOf(*chroma));
  EXPECT_EQ(cb.component.pixel_phase, 1);
}

}  // namespace
}  // namespace rezaz
