#include "rezaz/murlane/utils/mur_frame_conversion.h"

#include <utility>
#include <vector>

#include <fmt/format.h>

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

}  // namespace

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
