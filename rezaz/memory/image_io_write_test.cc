#include "rezaz/memory/image_io_write.h"

#include <cstring>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

TEST(WriteImageToFileTest, ReplacesTheFileWithTheBuffersInOrder) {
  HeapAllocator heap("heap");
  const ImageFormat format = *ImageFormat::Make({2, 2}, {HalPixelFormat::YCBCR_420_888, 1, 2});
  const auto image = *AllocateImage(heap, {}, AllocationSpec(format, kAllocHeap), {});
  std::memcpy(AddressOf(*image->buffers()[0]), "luma", 4);
  std::memcpy(AddressOf(*image->buffers()[1]), "uv", 2);
  ASSERT_OK(WriteFileAtomically(DevicePath("/image.yuv"), "something longer"));

  ASSERT_OK(WriteImageToFile(image, "/image.yuv"));
  EXPECT_THAT(ReadFile(DevicePath("/image.yuv")), IsOkAndHolds("lumauv"));
  EXPECT_THAT(WriteImageToFile(image, "/missing/image.yuv"), StatusIs(StatusCode::kNotFound));
  const auto without_memory = *Image::Make(ImageFormat(), {}, {std::make_shared<VirtualBuffer>()});
  EXPECT_THAT(WriteImageToFile(without_memory, "/image.yuv"), StatusIs(StatusCode::kInternal, "Map buffer failed"));
}

}  // namespace
}  // namespace rezaz
