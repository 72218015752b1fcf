/*
 * Describes an image in the terms of the hardware JPEG encoder, or refuses it. Make first checks
 * the transport, the pixel format, the row padding and the order of the planes, and then collects
 * a file descriptor or a mapped address for each buffer. An error at any step returns no
 * description.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/encoder_image_info.h"

#include <limits>

#include "platform/algorithms/hwjpeg/hwjpeg.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// The formats ending in M are for planes in separate buffers. Without an interleaved chroma order
// the planes are taken as YV12.
StatusOr<uint32_t> GetInputFormat(const ImageFormat& format) {
  using enum HalPixelFormat;
  const HalPixelFormat pixels = format.GetHalPixelFormat();
  if (pixels == Y8 || pixels == R_8) return kHwJpegGrey;
  if (pixels != YV12 && pixels != YCBCR_420_888) return InvalidArgumentError("invalid image format");
  const bool single = format.GetNumBuffers() == 1;
  const auto& order = format.GetInterleavedChromaOrder();
  if (!order) return single ? kHwJpegYv12 : kHwJpegYv12M;
  if (order == ImageFormat::InterleavedChromaOrder::kCbCr) return single ? kHwJpegNv12 : kHwJpegNv12M;
  return single ? kHwJpegNv21 : kHwJpegNv21M;
}

StatusOr<std::vector<uint8_t>> GetPadding(const ImageFormat& format) {
  std::vector<uint8_t> padding;
  for (int plane = 0; plane < format.GetNumPlanes(); ++plane) {
    const ImageFormat::Component& component = format.components()[plane];
    // A stride of 1024 with 1000 pixels of one byte leaves 24. The list holds bytes, so more than
    // 255 is refused.
    const int bytes = component.row_stride_bytes - component.size.width * component.pixel_stride;
    if (bytes > std::numeric_limits<uint8_t>::max()) {
      return InvalidArgumentErrorBuilder() << "The encoder takes no row padding of " << bytes << " bytes";
    }
    padding.push_back(bytes);
  }
  return padding;
}

// Luma first, a plane of Cr before that of Cb, and no gap within a buffer.
Status CheckPlaneOrder(const ImageFormat& format) {
  int64_t end = 0;
  for (int plane = 0; plane < format.GetNumPlanes(); ++plane) {
    // After luma the planes are visited from the last to the first: 0, 2, 1 for three planes, and
    // 0, 1 for two.
    const ImageFormat::Component& component = format.components()[plane == 0 ? 0 : format.GetNumPlanes() - plane];
    // In one buffer a plane must start where the previous one ended; in several, the buffers must
    // follow the visiting order.
    const bool in_place = format.GetNumBuffers() == 1 ? component.offset == end : component.buffer_index == plane;
    if (!in_place) return InvalidArgumentError("The encoder cannot find the planes of " + format.DebugStrVerbose());
    end += int64_t{component.row_stride_bytes} * component.size.height;
  }
  return OkStatus();
}

}  // namespace

StatusOr<EncoderImageInfo> EncoderImageInfo::Make(const Image& image) {
  const BufferTransport transport = image.GetTransport();
  if (transport != BufferTransport::kDmaBuf && transport != BufferTransport::kHeap) {
    return InvalidArgumentError("unsupported buffer transport type");
  }
  EncoderImageInfo info;
  ASSIGN_OR_RETURN(info.format, GetInputFormat(image.format()));
  info.jpeg_format = info.format == kHwJpegGrey ? kHwJpegOutputGrey : kHwJpegOutput420;
  ASSIGN_OR_RETURN(info.padding, GetPadding(image.format()));
  RETURN_IF_ERROR(CheckPlaneOrder(image.format()));
  for (const std::shared_ptr<Buffer>& buffer : image.buffers()) {
    info.sizes.push_back(static_cast<int>(buffer->GetSize()));
    if (transport == BufferTransport::kHeap) {
      // The mapping is kept in `info`, because the address below is good only while it exists.
      ASSIGN_OR_RETURN(info.mappings.emplace_back(), buffer->Map(0, buffer->GetSize(), BufferAccessMode::kRead));
      info.addresses.push_back(reinterpret_cast<char*>(info.mappings.back()->GetData()));
      continue;
    }
    // Only the descriptor is passed on, so an offset would be lost.
    if (buffer->GetOffset() != 0) return InvalidArgumentError("dmabuf must have zero offset");
    info.fds.push_back(buffer->GetFd());
    if (buffer->IsCached()) RETURN_IF_ERROR(buffer->InvalidateCache(BufferAccessMode::kRead));
  }
  return info;
}

}  // namespace rezaz
