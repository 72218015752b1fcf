#include "rezaz/murlane/utils/mur_frame_conversion.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

class BasePointerBuffer : public Buffer {
 public:
  BasePointerBuffer(uint8_t* address, uint64_t size)
      : Buffer(size, {.transport = BufferTransport::kHeap, .cpu_access = true}, GetSoftwareFenceFactory()),
        address_(address) {}
  ~BasePointerBuffer() override { RunCleanups(); }

  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override {
    RETURN_IF_ERROR(CheckRange(offset, size));
    return std::make_unique<BufferMapping>(address_ + offset, offset, size, mode, shared_from_this());
  }

  std::string DebugStr() const override {
    return BuildRezazDebugStr("BasePointerBuffer",
                              {{"Size", StrCat(GetSize())}, {"Addr", fmt::format("{}", fmt::ptr(address_))}});
  }

 private:
  uint8_t* const address_;
};

StatusOr<std::vector<std::shared_ptr<Buffer>>> WrapMemory(const MurFrame& frame) {
  std::vector<std::shared_ptr<Buffer>> buffers;
  const bool one_buffer = frame.memory_kind == kMurMemoryDescriptors && frame.num_fds == 1;
  for (size_t i = 0; i < (one_buffer ? 1 : 2); ++i) {
    const uint64_t size = uint64_t{frame.plane_size[i]} + (one_buffer ? frame.plane_size[1] : 0);
    if (frame.memory_kind == kMurMemoryAddresses) {
      buffers.push_back(MakeBasePointerBuffer(reinterpret_cast<uint8_t*>(frame.plane_address[i]), size));
      continue;
    }
    if (frame.fd[i] < 0) return InvalidArgumentError("Invalid file descriptor");
    buffers.push_back(std::make_shared<HwBuffer>(
        frame.fd[i], size, BufferProperties{.transport = BufferTransport::kDmaBuf, .cpu_access = true},
        GetSoftwareFenceFactory()));
  }
  return buffers;
}

StatusOr<ImageFormat> MakeImageFormatFromMurFrame(const MurFrame& frame, int buffer_count) {
  using enum ImageFormat::InterleavedChromaOrder;
  const int32_t plane_sizes[] = {static_cast<int32_t>(frame.plane_size[0]), static_cast<int32_t>(frame.plane_size[1])};
  return ImageFormat::Make({static_cast<int32_t>(frame.width[0]), static_cast<int32_t>(frame.height[0])},
                           HalImageFormat(HalPixelFormat::YCBCR_420_888, std::nullopt, buffer_count),
                           frame.format == kMurFormatNv21 ? kCrCb : kCbCr, static_cast<int>(frame.stride[0]),
                           plane_sizes);
}

StatusOr<HeldMurFrame> Convert(const Image& image, uint32_t num_planes, uint32_t format, BufferAccessMode mode) {
  CHECK_GE(image.buffers().size(), 1u);
  ASSIGN_OR_RETURN(auto mapping, Image::MappedImage::Make(image, mode));
  absl::InlinedVector<uint8_t*, 4> addresses;
  for (uint32_t i = 0; i < num_planes; ++i) addresses.push_back(mapping->GetPointer(static_cast<int>(i)));
  return HeldMurFrame{
      FillMurFrame(format, num_planes, image.buffers().front()->GetFd(), image.format().components(), addresses),
      std::move(mapping)};
}

StatusOr<HeldMurFrame> ConvertYuv(const Image& image, BufferAccessMode mode) {
  const auto num_planes = static_cast<uint32_t>(std::min(image.format().GetNumComponents(), 2));
  const bool is_10_bit = image.GetHalPixelFormat() == HalPixelFormat::YCBCR_P010;
  return Convert(image, num_planes, is_10_bit ? kMurFormatP010 : kMurFormatNv12, mode);
}

struct MapPlane {
  Size size;
  uint32_t stride;
  BufferMapping& mapping;
};

void AddPlane(const MapPlane& plane, MurFrame& frame) {
  const uint32_t i = frame.num_planes++;
  frame.width[i] = plane.size.width;
  frame.height[i] = frame.rows[i] = plane.size.height;
  frame.stride[i] = plane.stride;
  frame.plane_size[i] = static_cast<uint32_t>(plane.mapping.GetSize());
  frame.plane_address[i] = reinterpret_cast<uintptr_t>(plane.mapping.GetData());
  frame.base_address = frame.plane_address[0];
}

void SetDescriptor(int fd, MurFrame& frame) {
  frame.memory_kind = fd == -1 ? kMurMemoryAddresses : kMurMemoryDescriptors;
  if (fd == -1) return;
  frame.num_fds = 1;
  frame.fd[0] = fd;
}

// A map that is one plane of its buffer.
StatusOr<HeldMurFrame> ConvertMap(Buffer& buffer, Size size, uint32_t stride, uint32_t format) {
  ASSIGN_OR_RETURN(std::shared_ptr<BufferMapping> mapping,
                   buffer.Map(0, buffer.GetSize(), BufferAccessMode::kReadWrite));
  HeldMurFrame held = {{.format = format}, mapping};
  SetDescriptor(mapping->GetBuffer().GetFd(), held.frame);
  AddPlane({size, stride, *mapping}, held.frame);
  return held;
}

}  // namespace

MurFrame FillMurFrame(uint32_t format, uint32_t num_planes, int fd, Span<const ImageFormat::Component> components,
                      Span<uint8_t* const> addresses) {
  MurFrame frame = {.format = format, .num_planes = num_planes};
  CHECK(num_planes >= 1 && num_planes <= std::size(frame.width)) << "num_planes: " << num_planes;
  CHECK_LE(num_planes, components.size());
  SetDescriptor(fd, frame);
  for (uint32_t i = 0; i < num_planes; ++i) {
    const ImageFormat::Component& component = components[i];
    frame.width[i] = component.size.width;
    frame.height[i] = frame.rows[i] = component.size.height;
    frame.stride[i] = component.row_stride_bytes;
    frame.plane_size[i] = frame.height[i] * frame.stride[i];
    if (addresses.size() >= num_planes) frame.plane_address[i] = reinterpret_cast<uintptr_t>(addresses[i]);
  }
  frame.base_address = frame.plane_address[0];
  return frame;
}

StatusOr<HeldMurFrame> ConvertImageToMurFrame(const Image& image, uint32_t num_planes, uint32_t format) {
  return Convert(image, num_planes, format, BufferAccessMode::kReadWrite);
}

StatusOr<HeldMurFrame> ConvertConstImageToMurFrame(const Image& image, uint32_t num_planes, uint32_t format) {
  return Convert(image, num_planes, format, BufferAccessMode::kRead);
}

StatusOr<HeldMurFrame> ConvertYuvImageToMurFrame(const Image& image) {
  return ConvertYuv(image, BufferAccessMode::kRead);
}

StatusOr<HeldMurFrame> ConvertWritableYuvImageToMurFrame(const Image& image) {
  return ConvertYuv(image, BufferAccessMode::kReadWrite);
}

StatusOr<HeldMurFrame> ConvertGray8ImageToMurFrame(const Image& image) {
  CHECK_EQ(BitsPerPixel(image.GetHalPixelFormat()), 8);
  return ConvertImageToMurFrame(image, 1, kMurFormatGray8);
}

MurFrame ConvertBufferToMurFrame(const Buffer& buffer, const ImageFormat& image_format, uint32_t num_planes,
                                 uint32_t format) {
  const int fd = buffer.GetFd();
  CHECK_NE(fd, -1);
  return FillMurFrame(format, num_planes, fd, image_format.components(), {});
}

StatusOr<HeldMurFrame> ConvertAlignmentMapToMurFrame(const AlignmentMap& map, Allocator& allocator) {
  struct Unpacked {
    std::shared_ptr<Buffer> vector_buffer;
    std::shared_ptr<Buffer> error_buffer;
    std::unique_ptr<BufferMapping> vectors;
    std::unique_ptr<BufferMapping> errors;
  };
  const auto unpacked = std::make_shared<Unpacked>();
  ASSIGN_OR_RETURN(unpacked->vectors, map.UnpackMotionVectors(allocator, &unpacked->vector_buffer));
  ASSIGN_OR_RETURN(unpacked->errors, map.UnpackMatchingErrors(allocator, &unpacked->error_buffer));
  HeldMurFrame held = {{.format = kMurFormatMap, .memory_kind = kMurMemoryAddresses}, unpacked};
  const Size size = {map.GetWidth(), map.GetHeight()};
  const auto entries_per_row = static_cast<uint32_t>(map.GetRowStride());
  AddPlane({size, entries_per_row * uint32_t{2 * sizeof(int32_t)}, *unpacked->vectors}, held.frame);
  AddPlane({size, entries_per_row, *unpacked->errors}, held.frame);
  return held;
}

StatusOr<HeldMurFrame> ConvertMotionVectorsToMurFrame(const AlignmentMap& map, Allocator& allocator) {
  struct Unpacked {
    std::shared_ptr<Buffer> buffer;
    std::unique_ptr<BufferMapping> vectors;
  };
  const auto unpacked = std::make_shared<Unpacked>();
  ASSIGN_OR_RETURN(unpacked->vectors, map.UnpackMotionVectors(allocator, &unpacked->buffer));
  HeldMurFrame held = {{.format = kMurFormatMap, .memory_kind = kMurMemoryAddresses}, unpacked};
  AddPlane({{map.GetWidth(), map.GetHeight()},
            static_cast<uint32_t>(map.GetRowStride()) * uint32_t{2 * sizeof(int32_t)},
            *unpacked->vectors},
           held.frame);
  return held;
}

StatusOr<HeldMurFrame> ConvertPackedAlignmentMapToMurFrame(const AlignmentMap& map) {
  return ConvertMap(*map.GetBuffer(), {map.GetWidth(), map.GetHeight()}, map.GetBytesPerEntry() * map.GetRowStride(),
                    kMurFormatPackedMap);
}

StatusOr<HeldMurFrame> ConvertWeightMapToMurFrame(const HdrWeightMap& map) {
  CHECK(map.GetBuffer() != nullptr);
  return ConvertMap(*map.GetBuffer(), map.GetSize(), map.GetStride(), kMurFormatMap);
}

StatusOr<std::shared_ptr<Image>> MurFrameToImage(const MurFrame& frame) {
  if (frame.memory_kind == kMurMemoryNone) return InvalidArgumentError("Cannot adapt unknown buffer types");
  if (frame.memory_kind > kMurMemoryDescriptors || (frame.format != kMurFormatNv12 && frame.format != kMurFormatNv21)) {
    return InvalidArgumentError("Unhandled format");
  }
  ASSIGN_OR_RETURN(std::vector<std::shared_ptr<Buffer>> buffers, WrapMemory(frame));
  ASSIGN_OR_RETURN(const ImageFormat format, MakeImageFormatFromMurFrame(frame, static_cast<int>(buffers.size())));
  return Image::Make(format, {}, std::move(buffers));
}

std::shared_ptr<Buffer> MakeBasePointerBuffer(uint8_t* address, uint64_t size) {
  return std::make_shared<BasePointerBuffer>(address, size);
}

}  // namespace rezaz
