#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_dma_batch.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using enum ImageFormat::ComponentContent;

struct Plane {
  uint64_t address = 0;
  uint32_t stride = 0;
};

StatusOr<Plane> Enroll(QmisClient& client, const Image& image, ImageFormat::ComponentContent content) {
  ASSIGN_OR_RETURN(const ImageFormat::Component component, image.format().GetComponentFor(content));
  const std::shared_ptr<Buffer>& buffer = image.buffers()[component.buffer_index];
  ASSIGN_OR_RETURN(const uint64_t address, client.BufferEnroll(buffer, /*dma_read=*/false, /*dma_write=*/true),
                   "Error enrolling buffer: &" << buffer->DebugStr() << ", FD:" << buffer->GetFd());
  return Plane{address + component.offset, static_cast<uint32_t>(component.row_stride_bytes)};
}

// Lines of embedded data and statistics are bytes.
StatusOr<ImageFormat::ComponentContent> GetDataContent(const Image& image, CsiStream stream) {
  if (stream >= kEmbeddedStream && image.GetHalPixelFormat() == HalPixelFormat::Y8) return kLuma;
  RETURN_IF_ERROR(image.format().IsRaw()) << "Output bayer images can only be in raw format";
  if (image.GetNumBuffers() != 1) return InvalidArgumentError("CSI can only support bayer image with single plane");
  return image.GetBufferCompression() == BufferCompression::kNone ? kRaw : kRawPayload;
}

}  // namespace

StatusOr<CsiDmaBatch> CsiDmaBatch::Make(QmisClient& client, CsiStream stream, int32_t channel,
                                        const CsiOutputImages::Images& images) {
  CsiDmaBatch batch{.stream = stream, .channel = channel};
  batch.buffers.reserve(images.size());
  for (const std::shared_ptr<Image>& image : images) {
    CsiDmaBuffer& buffer = batch.buffers.emplace_back(image);
    if (image == nullptr) continue;
    ASSIGN_OR_RETURN(const auto content, GetDataContent(*image, stream));
    ASSIGN_OR_RETURN(const Plane data, Enroll(client, *image, content));
    Plane header;
    if (image->GetBufferCompression() == BufferCompression::kHbwcLossless) {
      ASSIGN_OR_RETURN(header, Enroll(client, *image, kRawHeader));
    }
    buffer.address = data.address;
    buffer.header_address = header.address;
    if (batch.stride != 0) continue;
    batch.width = image->GetWidth();
    batch.stride = data.stride;
    batch.header_stride = header.stride;
    batch.compression = image->GetBufferCompression();
    batch.format = image->GetHalPixelFormat();
  }
  return batch;
}

uint64_t CsiDmaBatch::first_address() const {
  return std::ranges::find_if(buffers, [](const CsiDmaBuffer& buffer) { return buffer.address != 0; })->address;
}

void CsiDmaBatch::Signal(const Status& status) {
  if (std::exchange(signalled, true)) return;
  for (const CsiDmaBuffer& buffer : buffers) {
    if (buffer.image != nullptr) buffer.image->SignalFences(status.ok() ? outcome : status);
  }
}

}  // namespace rezaz
