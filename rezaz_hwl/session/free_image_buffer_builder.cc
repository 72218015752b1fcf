/*
 * Turns a framework buffer handle into the description that the graph writes by: plane sizes,
 * stride, chroma order, usage, descriptor and fence. BuildFreeImageBuffer checks the handle,
 * stamps the data space and compares the buffer with its stream. A fitting buffer gets the
 * stream's cached layout, or a newly read one that then enters the cache. A misfit is read on its
 * own and carries a fence that has already failed. The fields that differ from buffer to buffer
 * are filled in last, on a copy of the layout.
 */
#include "rezaz_hwl/session/free_image_buffer_builder.h"

#include <optional>
#include <string>
#include <vector>

#include "platform/android/graphics.h"
#include "platform/android/mapper5.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/memory/graphics_mapper.h"
#include "rezaz/thread/native_fence.h"
#include "rezaz_hwl/conversion/type_conversions.h"

namespace rezaz {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;
using aidl::android::hardware::graphics::common::PlaneLayoutComponentType;
using android::GraphicBufferMapper;

constexpr char kVendorMetadataType[] = "android.hardware.graphics.common.OrlexMetadataType";
constexpr AIMapper_MetadataType kCompressedLayouts = {kVendorMetadataType, 0x7FFFFFFFFFFF0002};
constexpr AIMapper_MetadataType kBufferValue = {kVendorMetadataType, 0x7FFFFFFFFFFF0005};

constexpr uint64_t kGpuUsage = EnumToValue(BufferUsage::GPU_TEXTURE) | EnumToValue(BufferUsage::GPU_RENDER_TARGET);
constexpr int kGpuStrideAlignment = 64;

// Filled by copying raw metadata bytes, so the order and width of the fields must match what the
// mapper delivers: four 64-bit numbers, 32 bytes for a plane.
struct CompressedPlane {
  int64_t header_offset;
  int64_t header_size;
  int64_t pixel_offset;
  int64_t pixel_size;
};

Status ReadCompressedPlanes(buffer_handle_t handle, FreeImageBuffer* layout) {
  const std::optional<std::string> compressed_layouts = ReadBufferMetadata(handle, kCompressedLayouts);
  // The size must be a whole number of records. 64 bytes make two planes and so four entries in
  // plane_sizes, header before pixels; 40 bytes are refused.
  if (!compressed_layouts.has_value() || compressed_layouts->size() % sizeof(CompressedPlane) != 0) {
    return InvalidArgumentError("The buffer is not compressed");
  }
  std::vector<CompressedPlane> planes(compressed_layouts->size() / sizeof(CompressedPlane));
  compressed_layouts->copy(reinterpret_cast<char*>(planes.data()), compressed_layouts->size());
  for (const CompressedPlane& plane : planes) {
    layout->plane_sizes.push_back(plane.header_size);
    layout->plane_sizes.push_back(plane.pixel_size);
  }
  return OkStatus();
}

Status ReadPlainPlanes(buffer_handle_t handle, HalPixelFormat format, FreeImageBuffer* layout) {
  std::vector<android::ui::PlaneLayout> planes;
  RETURN_IF_ERROR(StatusFromErrno(GraphicBufferMapper::get().getPlaneLayouts(handle, &planes), "No plane layouts"));
  int64_t buffer_size = 0;
  std::optional<int64_t> cb_offset, cr_offset;
  for (const android::ui::PlaneLayout& plane : planes) {
    // buffer_size is the end of the planes seen so far. If the first plane has 1000 bytes, the
    // second must start at offset 1000; a gap or an overlap is refused, because the description
    // records sizes and no offsets.
    if (plane.offsetInBytes != buffer_size) {
      return InvalidArgumentErrorBuilder() << "The planes are not contiguous: layout.offsetInBytes is "
                                           << plane.offsetInBytes << ", buffer_size is " << buffer_size;
    }
    buffer_size += plane.totalSizeInBytes;
    layout->plane_sizes.push_back(plane.totalSizeInBytes);
    // Overwritten in each round, so the last plane's stride is the one that stays.
    layout->stride = plane.strideInBytes;
    for (const auto& component : plane.components) {
      if (component.type.value == EnumToValue(PlaneLayoutComponentType::CB)) cb_offset = component.offsetInBits;
      if (component.type.value == EnumToValue(PlaneLayoutComponentType::CR)) cr_offset = component.offsetInBits;
    }
  }
  if ((format == HalPixelFormat::YCBCR_420_888 || format == HalPixelFormat::YCBCR_P010) && cb_offset && cr_offset) {
    using enum ImageFormat::InterleavedChromaOrder;
    // The offsets tell which component comes first in an interleaved pair. Cb at bit 0 and Cr at
    // bit 8 give kCbCr; Cb at 8 and Cr at 0 give kCrCb. For other formats, or when a component is
    // absent, the field keeps its default.
    layout->chroma_order = *cb_offset >= *cr_offset ? kCrCb : kCbCr;
  }
  return OkStatus();
}

// Fills what buffers of one stream and size have in common. Ids, descriptor, handle and fence stay
// unset, which lets GetLayout cache the result.
StatusOr<FreeImageBuffer> ReadLayout(buffer_handle_t handle, HalPixelFormat format) {
  FreeImageBuffer layout;
  RETURN_IF_ERROR(IsGpuTileFormat(format) ? ReadCompressedPlanes(handle, &layout)
                                          : ReadPlainPlanes(handle, format, &layout));
  GraphicBufferMapper& mapper = GraphicBufferMapper::get();
  uint64_t usage = 0, width = 0, height = 0;
  if (mapper.getUsage(handle, &usage) != OK || mapper.getWidth(handle, &width) != OK ||
      mapper.getHeight(handle, &height) != OK) {
    return InvalidArgumentError("Cannot read the buffer's size and usage");
  }
  layout.size = {static_cast<int>(width), static_cast<int>(height)};
  // Either GPU bit is enough to demand the stride alignment of 64; a buffer with neither passes no
  // alignment.
  layout.hal_image_format =
      HalImageFormat(format, usage & kGpuUsage ? std::optional(kGpuStrideAlignment) : std::nullopt, /*num_buffers=*/1);
  layout.usage = ConvertUsageFromZchToRezaz(usage);
  return layout;
}

struct BufferShape {
  Size size;
  android::ui::PixelFormat format;
};

// Reads just enough to compare a buffer with its stream, so a cached layout needs no further
// mapper queries.
StatusOr<BufferShape> ReadShape(buffer_handle_t handle) {
  GraphicBufferMapper& mapper = GraphicBufferMapper::get();
  uint64_t width = 0, height = 0;
  android::ui::PixelFormat format;
  if (mapper.getWidth(handle, &width) != OK || mapper.getHeight(handle, &height) != OK ||
      mapper.getPixelFormatRequested(handle, &format) != OK) {
    return InvalidArgumentError("Cannot read the buffer's size and format");
  }
  return BufferShape{{static_cast<int>(width), static_cast<int>(height)}, format};
}

// The size of a BLOB buffer is its number of bytes, which the framework chooses.
bool FitsStream(const BufferShape& shape, const zch::Stream& configured, const HalStreamInfo& stream) {
  // Starts as the configured format, which stands if the conversion leaves it untouched. A buffer
  // may have been allocated with either the configured or the override format.
  android::ui::PixelFormat override_format = configured.format;
  uint32_t compression = 0;
  ConvertPixelFormatToZch(stream.override_format, &override_format, &compression);
  if (shape.format != configured.format && shape.format != override_format) return false;
  // For a 4000x3000 stream a 4000x2000 buffer does not fit, whereas a BLOB passes with any size.
  return shape.format == android::ui::PixelFormat::BLOB ||
         shape.size == Size{static_cast<int>(configured.width), static_cast<int>(configured.height)};
}

StatusOr<FreeImageBuffer> DescribeAsUnusable(const zch::StreamBuffer& buffer, const BufferShape& shape) {
  const Status misfit = InvalidArgumentErrorBuilder()
                        << "A buffer of " << shape.size << ", format " << EnumToValue(shape.format)
                        << " does not fit stream " << buffer.stream_id;
  HalPixelFormat format;
  // Without a known format no layout can be read, so here the misfit is returned as an error
  // instead of a described buffer.
  if (ConvertPixelFormatFromZch(shape.format, &format) != OK) return misfit;
  LOG(ERROR) << misfit.message();
  // Read with the buffer's own format, not the stream's, and not through GetLayout, so that the
  // odd layout never enters the cache.
  ASSIGN_OR_RETURN(FreeImageBuffer described, ReadLayout(buffer.buffer, format));
  described.acquire_fence = std::make_shared<SoftwareFence>();
  // Signalled with an error before anybody waits, so a waiter learns of the misfit at once.
  described.acquire_fence->Signal(misfit);
  return described;
}

}  // namespace

StatusOr<FreeImageBuffer> FreeImageBufferBuilder::BuildFreeImageBuffer(uint32_t frame_number,
                                                                       const zch::StreamBuffer& buffer,
                                                                       const zch::Stream& configured,
                                                                       const HalStreamInfo& stream) {
  // The last descriptor holds the buffer's metadata.
  const int num_fds = buffer.buffer != nullptr ? buffer.buffer->numFds - 1 : 0;
  // A handle needs exactly two descriptors to pass: 2 - 1 = 1. A null handle counts as 0 and is
  // refused as well, so the handle can be dereferenced from here on.
  if (num_fds != 1) return InvalidArgumentErrorBuilder() << "The number of FD must be 1, not " << num_fds;

  android::ui::Dataspace data_space;
  CHECK_EQ(ConvertDataSpaceToZch(stream.override_data_space, &data_space), OK);
  // Comes before the other mapper calls, so its failure is also how a handle that is no graphics
  // buffer is noticed.
  RETURN_IF_ERROR(StatusFromErrno(GraphicBufferMapper::get().setDataspace(buffer.buffer, data_space),
                                  "The handle is no graphics buffer"));

  ASSIGN_OR_RETURN(const BufferShape shape, ReadShape(buffer.buffer));
  ASSIGN_OR_RETURN(FreeImageBuffer described, FitsStream(shape, configured, stream)
                                                  ? GetLayout(buffer, shape.size, stream.override_format)
                                                  : DescribeAsUnusable(buffer, shape));
  described.frame_number = frame_number;
  described.stream_id = buffer.stream_id;
  described.buffer_id = buffer.buffer_id;
  described.fds = {buffer.buffer->data[0]};
  // A layout from GetLayout has no fence and gets the framework's. The failed fence of a misfit
  // must survive, or the graph would write into the buffer.
  if (described.acquire_fence == nullptr) described.acquire_fence = std::make_shared<NativeFence>(buffer.acquire_fence);
  described.native_handle = buffer.buffer;
  return described;
}

StatusOr<FreeImageBuffer> FreeImageBufferBuilder::GetLayout(const zch::StreamBuffer& buffer, Size size,
                                                            HalPixelFormat format) {
  MutexLock lock(compression_layout_cache_mutex_);
  const auto cached = compression_layout_cache_.find(buffer.stream_id);
  // The size is compared because BLOB buffers of one stream may differ: after one of 1000 bytes,
  // one of 2000 is read anew and replaces the entry. The format is not compared, so ForgetLayouts
  // has to run before an id is used for another stream.
  if (cached != compression_layout_cache_.end() && cached->second.size == size) return cached->second;
  // Read under the lock, so that two threads do not read the same layout twice. A failure leaves
  // the cache as it was.
  ASSIGN_OR_RETURN(FreeImageBuffer layout, ReadLayout(buffer.buffer, format));
  return compression_layout_cache_[buffer.stream_id] = std::move(layout);
}

void FreeImageBufferBuilder::ForgetLayouts() {
  MutexLock lock(compression_layout_cache_mutex_);
  compression_layout_cache_.clear();
}

void WriteVendorBufferMetadata(buffer_handle_t buffer, int64_t value) {
  // Stored as the raw eight bytes of the number. Without a mapper nothing is written, and the
  // result of setMetadata is ignored, so the image is delivered either way.
  if (const AIMapper* mapper = LoadMapper()) mapper->v5.setMetadata(buffer, kBufferValue, &value, sizeof(value));
}

}  // namespace rezaz
