/*
 * Turns a buffer handle, a heap allocation or another frame into the two-plane description that
 * the library takes. WrapStreamBuffer() prefers to pass the descriptor and falls back to a CPU
 * lock carried inside the returned frame; BLOB streams go to MakeHeapMurFrame(). DescribePlanes()
 * fills in the geometry first, and the memory is attached afterwards.
 */
#include "rezaz_hwl/snapshot/mur_frame_wrapper.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using android::GraphicBufferMapper;
using android::ui::PixelFormat;
using android::ui::PlaneLayout;

constexpr uint64_t kHeapStrideAlignment = 128;
constexpr int64_t kZeroCopyStrideAlignment = 64;
constexpr uint32_t kFourCcNv21 = 0x3132564E;

// The chip's compressed layouts, which the library reads whatever their stride.
constexpr uint64_t kFirstVendorModifier = 0x9200000000000022;
constexpr uint64_t kLastVendorModifier = 0x920000000000002C;

// NV12 stands for every code other than NV21, including the initial 0.
MurFrameFormat FormatOf(buffer_handle_t handle) {
  uint32_t four_cc = 0;
  GraphicBufferMapper::get().getPixelFormatFourCC(handle, &four_cc);
  return four_cc == kFourCcNv21 ? kMurFormatNv21 : kMurFormatNv12;
}

// Still without memory.
OwnedMurFrame DescribePlanes(uint32_t width, uint32_t height, uint32_t stride, MurFrameFormat format) {
  // Chroma has half the rows but the full stride, as its Cb and Cr bytes are interleaved. A stride
  // of 4096 and a height of 3000 give 12288000 and 6144000 bytes.
  return {MurFrame{.format = format,
                   .num_planes = 2,
                   .width = {width, width / 2},
                   .height = {height, height / 2},
                   .stride = {stride, stride},
                   .rows = {height, height / 2},
                   .plane_size = {stride * height, stride * (height / 2)}}};
}

void SetAddresses(const void* luma, const void* chroma, MurFrame& frame) {
  frame.memory_kind = kMurMemoryAddresses;
  frame.plane_address[0] = reinterpret_cast<uint64_t>(luma);
  frame.plane_address[1] = reinterpret_cast<uint64_t>(chroma);
}

bool AllowsZeroCopy(buffer_handle_t handle, const PlaneLayout& luma, const PlaneLayout& chroma) {
  uint64_t modifier = 0;
  GraphicBufferMapper::get().getPixelFormatModifier(handle, &modifier);
  if (modifier >= kFirstVendorModifier && modifier <= kLastVendorModifier) return true;
  // A description by descriptor has no offsets.
  return luma.strideInBytes % kZeroCopyStrideAlignment == 0 && luma.offsetInBytes == 0 &&
         chroma.offsetInBytes == luma.totalSizeInBytes;
}

}  // namespace

StatusOr<OwnedMurFrame> WrapStreamBuffer(const zch::StreamBuffer& buffer, const zch::Stream& stream) {
  const buffer_handle_t handle = buffer.buffer;
  if (handle == nullptr) return InvalidArgumentError("Buffer handle is nullptr");
  if (stream.format == PixelFormat::BLOB) return MakeHeapMurFrame(stream.width, stream.height, FormatOf(handle));
  // BLOB streams have returned by now, so they need no descriptor.
  if (handle->numFds < 1 || handle->data[0] <= 0) return InvalidArgumentError("Buffer is missing FDs");
  if (stream.format != PixelFormat::IMPLEMENTATION_DEFINED && stream.format != PixelFormat::YCBCR_420_888) {
    return InvalidArgumentErrorBuilder() << "Unhandled format " << static_cast<int32_t>(stream.format);
  }
  std::vector<PlaneLayout> planes;
  GraphicBufferMapper::get().getPlaneLayouts(handle, &planes);
  if (planes.size() != 2) return InvalidArgumentErrorBuilder() << "Buffer has " << planes.size() << " planes, not 2";

  const Size size = GetGraphicBufferSize(handle);
  OwnedMurFrame frame = DescribePlanes(size.width, size.height, planes[0].strideInBytes, FormatOf(handle));
  // The allocator may pad a plane beyond stride times height, so its own totals replace the
  // computed sizes.
  frame.plane_size[0] = planes[0].totalSizeInBytes;
  frame.plane_size[1] = planes[1].totalSizeInBytes;
  if (AllowsZeroCopy(handle, planes[0], planes[1])) {
    frame.memory_kind = kMurMemoryDescriptors;
    frame.num_fds = 1;
    frame.fd[0] = handle->data[0];
    return frame;
  }
  // The lock moves into the frame, so the addresses set below stay valid for as long as the frame
  // lives.
  ASSIGN_OR_RETURN(frame.lock, LockedBuffer::LockYCbCr(handle, kAllCpuUsage));
  const android_ycbcr& locked = frame.lock->planes();
  // Cb and Cr are interleaved, so the lower address is where the chroma plane begins; the format
  // already tells which comes first.
  SetAddresses(locked.y, std::min(locked.cb, locked.cr), frame);
  return frame;
}

StatusOr<OwnedMurFrame> MakeHeapMurFrame(uint32_t width, uint32_t height, MurFrameFormat format) {
  // The heap buffer is aligned to 64 bytes, and with this stride so is the chroma plane.
  const uint64_t stride = (width + kHeapStrideAlignment - 1) / kHeapStrideAlignment * kHeapStrideAlignment;
  // With width 4000 the stride is 4127 / 128 * 128 = 4096. The product is formed in 64 bits, so it
  // cannot wrap before the test, and a luma plane within the limit keeps both planes together
  // below 2^32 bytes.
  if (stride * height > INT32_MAX) return ResourceExhaustedErrorBuilder() << "No frame of " << width << "x" << height;
  OwnedMurFrame frame = DescribePlanes(width, height, stride, format);
  auto heap = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), frame.plane_size[0] + frame.plane_size[1],
                                                    BufferCompression::kNone, GetSoftwareFenceFactory());
  if (heap->data() == nullptr) return ResourceExhaustedErrorBuilder() << "No memory for " << width << "x" << height;
  SetAddresses(heap->data(), heap->data() + frame.plane_size[0], frame);
  frame.base_address = frame.plane_address[0];
  frame.heap = std::move(heap);
  return frame;
}

StatusOr<OwnedMurFrame> MakeAliasedMurFrame(const MurFrame& source) {
  // The copy takes neither heap nor lock along, so a frame by address is refused; the descriptor
  // itself is shared, not duplicated.
  if (source.memory_kind != kMurMemoryDescriptors) {
    return InvalidArgumentError("Only supporting aliased creation with ION buffers");
  }
  return OwnedMurFrame{source};
}

}  // namespace rezaz
