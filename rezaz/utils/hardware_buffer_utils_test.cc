/*
 * Allocates real graphics buffers, reads their formats back through the mapper and wraps them
 * again as hardware buffers. The first test expects the description to survive this round trip for
 * chroma and raw formats; the second changes one property at a time and expects the matching
 * refusal.
 */
#include "rezaz/utils/hardware_buffer_utils.h"

#include "platform/android/graphics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/framework_buffer.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using Order = ImageFormat::InterleavedChromaOrder;

// Its rows are longer than its width.
struct GraphicsBuffer {
  explicit GraphicsBuffer(HalPixelFormat format) {
    android::GraphicBufferAllocator::get().allocate(100, 60, static_cast<int32_t>(format), 1, 0x33, &handle, &stride,
                                                    "");
  }
  ~GraphicsBuffer() { android::GraphicBufferAllocator::get().free(handle); }

  // Puts any format over the same memory and handle, so a test can claim a layout that the buffer
  // does not have. The image is gone on return; the result relies on its cloned handle.
  auto WrapAs(const ImageFormat& format) const {
    auto buffer = *FrameworkBuffer::Make(handle->data[0], format.GetSizeInBytes(), {}, handle);
    return WrapImageInHardwareBuffer(**Image::Make(format, {}, {std::move(buffer)}));
  }

  buffer_handle_t handle = nullptr;
  uint32_t stride = 0;
};

TEST(HardwareBufferUtilsTest, DescribesABufferAsItsAllocatorDid) {
  const std::pair<HalPixelFormat, std::optional<Order>> kCases[] = {{HalPixelFormat::YCRCB_420_SP, Order::kCrCb},
                                                                    {HalPixelFormat::YCBCR_P010, Order::kCbCr},
                                                                    {HalPixelFormat::RAW10, {}},
                                                                    {HalPixelFormat::RAW16, {}}};
  for (const auto& [pixel_format, order] : kCases) {
    SCOPED_TRACE(FormatToString(pixel_format));
    const GraphicsBuffer buffer(pixel_format);
    ASSERT_OK_AND_ASSIGN(const ImageFormat format, ImageFormatFromNativeHandle(buffer.handle));
    EXPECT_EQ(format.GetSize(), (Size{100, 60}));
    EXPECT_EQ(format.GetInterleavedChromaOrder(), order);
    EXPECT_EQ(format.components()[0].row_stride_bytes, GetStrideInBytes(buffer.handle));

    ASSERT_OK_AND_ASSIGN(const auto wrapped, buffer.WrapAs(format));
    AHardwareBuffer_Desc description;
    AHardwareBuffer_describe(wrapped.get(), &description);
    // The allocator's stride comes in the platform's unit, so this also checks the conversion from
    // bytes, including the exception for RAW10.
    EXPECT_EQ(description.stride, buffer.stride);
  }
}

TEST(HardwareBufferUtilsTest, RefusesImagesThatDifferFromTheirBuffer) {
  const GraphicsBuffer buffer(HalPixelFormat::RAW16);
  const auto refused_for = [](const char* what) { return StatusIs(StatusCode::kInvalidArgument, HasSubstr(what)); };
  // Each format differs from the buffer in the property named and agrees in those checked before
  // it; otherwise an earlier check would answer first.
  EXPECT_THAT(buffer.WrapAs(*ImageFormat::Make({100, 60}, HalPixelFormat::RAW10)), refused_for("has format"));
  EXPECT_THAT(buffer.WrapAs(*ImageFormat::Make({100, 30}, HalPixelFormat::RAW16)), refused_for("has dimensions"));
  // Rows of 4096 bytes, where 100 samples of 16 bits need only 200.
  EXPECT_THAT(buffer.WrapAs(*ImageFormat::Make({100, 60}, HalPixelFormat::RAW16, {}, 4096)), refused_for("has stride"));
  EXPECT_THAT(ImageFormatFromNativeHandle(nullptr), refused_for("not that of a graphics buffer"));
}

}  // namespace
}  // namespace rezaz
