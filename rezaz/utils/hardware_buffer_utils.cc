/*
 * Translates between what the platform's graphics mapper knows about a native handle and the image
 * types used here. BufferDescription gathers the mapper's answers once. One direction turns them
 * into an ImageFormat; the other compares them with an image and, if they agree, clones the handle
 * into a HardwareBuffer. The mapper's plane layouts carry most of the information: the stride, the
 * chroma order and whether the handle is a graphics buffer at all.
 */
#include "rezaz/utils/hardware_buffer_utils.h"

#include <optional>
#include <vector>

#include "platform/android/graphics.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using aidl::android::hardware::graphics::common::PlaneLayoutComponentType;
using android::ui::PixelFormat;
using android::ui::PlaneLayout;

// What a query cannot answer stays 0 or empty.
struct BufferDescription {
  // The results of the queries are not checked one by one; callers judge by the values, such as an
  // empty list of planes.
  explicit BufferDescription(const native_handle_t* handle) {
    android::GraphicBufferMapper& mapper = android::GraphicBufferMapper::get();
    mapper.getPixelFormatRequested(handle, &format);
    mapper.getWidth(handle, &width);
    mapper.getHeight(handle, &height);
    mapper.getUsage(handle, &usage);
    mapper.getPlaneLayouts(handle, &planes);
  }

  HalPixelFormat hal_format() const { return static_cast<HalPixelFormat>(format); }
  int64_t stride_in_bytes() const { return planes.empty() ? 0 : planes[0].strideInBytes; }

  // In samples, but in bytes for the packed raw formats.
  int64_t platform_stride() const {
    if (format == PixelFormat::RAW10 || format == PixelFormat::RAW12) return stride_in_bytes();
    // Also keeps the division below from dividing by zero.
    if (planes.empty() || planes[0].sampleIncrementInBits == 0) return 0;
    // A row of 256 bytes with 16 bits per sample gives 256 * 8 / 16 = 128 samples.
    return stride_in_bytes() * 8 / planes[0].sampleIncrementInBits;
  }

  PixelFormat format{};
  uint64_t width = 0;
  uint64_t height = 0;
  uint64_t usage = 0;
  std::vector<PlaneLayout> planes;
};

// None is distinct from 0, which is a valid offset for a component at the start of its plane.
std::optional<int64_t> OffsetInBits(const PlaneLayout& plane, PlaneLayoutComponentType type) {
  for (const auto& component : plane.components) {
    if (component.type.value == EnumToValue(type)) return component.offsetInBits;
  }
  return std::nullopt;
}

// Gives an order only if there is luma and one plane holds both chroma components. Raw formats and
// fully planar layouts give none.
std::optional<ImageFormat::InterleavedChromaOrder> ChromaOrderOf(const std::vector<PlaneLayout>& planes) {
  bool has_luma = false;
  std::optional<int64_t> cb, cr;
  for (const PlaneLayout& plane : planes) {
    has_luma |= OffsetInBits(plane, PlaneLayoutComponentType::Y).has_value();
    if (const auto offset = OffsetInBits(plane, PlaneLayoutComponentType::CB)) {
      cb = offset;
      // Looked up in the plane that has Cb, because offsets compare only within one plane.
      cr = OffsetInBits(plane, PlaneLayoutComponentType::CR);
    }
  }
  if (!has_luma || !cb || !cr) return std::nullopt;
  // Cb at bit 8 and Cr at bit 0 give kCrCb; Cb at 0 and Cr at 8 give kCbCr.
  return *cb >= *cr ? ImageFormat::InterleavedChromaOrder::kCrCb : ImageFormat::InterleavedChromaOrder::kCbCr;
}

// Stops at the first difference, in the order format, dimensions, stride, so the message names one
// mismatch even if there are several.
Status CheckImageMatches(const Image& image, const BufferDescription& buffer) {
  if (buffer.hal_format() != image.GetHalPixelFormat()) {
    return InvalidArgumentErrorBuilder() << "Image has format " << FormatToString(image.GetHalPixelFormat())
                                         << " but buffer has format " << FormatToString(buffer.hal_format());
  }
  if (buffer.width != image.GetWidth() || buffer.height != image.GetHeight()) {
    return InvalidArgumentErrorBuilder() << "Image has dimensions " << image.GetWidth() << "x" << image.GetHeight()
                                         << " but buffer has dimensions " << buffer.width << "x" << buffer.height;
  }
  const auto& components = image.format().components();
  // An image without components counts as stride 0, which is also what a buffer without planes
  // reports. Only the first component is compared.
  const int64_t stride = components.empty() ? 0 : components[0].row_stride_bytes;
  if (buffer.stride_in_bytes() != stride) {
    return InvalidArgumentErrorBuilder() << "Image has stride " << stride << " but buffer has stride "
                                         << buffer.stride_in_bytes();
  }
  return OkStatus();
}

}  // namespace

int64_t GetStrideInBytes(const native_handle_t* handle) {
  std::vector<PlaneLayout> planes;
  android::GraphicBufferMapper::get().getPlaneLayouts(handle, &planes);
  return planes.empty() ? 0 : planes[0].strideInBytes;
}

StatusOr<ImageFormat> ImageFormatFromNativeHandle(const native_handle_t* handle) {
  const BufferDescription buffer(handle);
  // A null or foreign handle shows here, since the mapper then reports no planes.
  if (buffer.planes.empty()) return InvalidArgumentError("The handle is not that of a graphics buffer");
  std::vector<int32_t> plane_sizes;
  // Passed on as the mapper reports them, not computed from stride and height.
  for (const PlaneLayout& plane : buffer.planes) plane_sizes.push_back(static_cast<int32_t>(plane.totalSizeInBytes));
  return ImageFormat::Make({static_cast<int32_t>(buffer.width), static_cast<int32_t>(buffer.height)},
                           HalImageFormat(buffer.hal_format()), ChromaOrderOf(buffer.planes),
                           static_cast<int>(buffer.stride_in_bytes()), plane_sizes);
}

StatusOr<aidl::android::hardware::HardwareBuffer> WrapImageInHardwareBuffer(const Image& image) {
  if (image.GetNumBuffers() != 1) {
    return InvalidArgumentError("Image has multiple buffers, but grallocated images should only have one buffer");
  }
  const native_handle_t* handle = image.GetSingleBuffer().GetNativeHandle();
  if (handle == nullptr) return InvalidArgumentError("native handle is null");
  const BufferDescription buffer(handle);
  // Has to come before the description, which is filled from the buffer alone and would hide any
  // difference from the image.
  RETURN_IF_ERROR(CheckImageMatches(image, buffer));

  const AHardwareBuffer_Desc description = {.width = static_cast<uint32_t>(buffer.width),
                                            .height = static_cast<uint32_t>(buffer.height),
                                            .layers = 1,
                                            .format = static_cast<uint32_t>(buffer.format),
                                            .usage = buffer.usage,
                                            .stride = static_cast<uint32_t>(buffer.platform_stride())};
  AHardwareBuffer* created = nullptr;
  const int result =
      AHardwareBuffer_createFromHandle(&description, handle, AHARDWAREBUFFER_CREATE_FROM_HANDLE_METHOD_CLONE, &created);
  if (result != 0) {
    return InternalErrorBuilder() << "Failed to wrap native handle in HardwareBuffer with error: "
                                  << android::statusToString(result);
  }
  aidl::android::hardware::HardwareBuffer wrapped;
  // Takes over the reference in `created`, which is released together with `wrapped`.
  wrapped.reset(created);
  return wrapped;
}

}  // namespace rezaz
