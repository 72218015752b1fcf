#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_image_dma.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_io_buffer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/dma_register_group.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"

namespace rezaz {
namespace {

using ztnr_merge::kBlock;

Status CheckFormat(const Image& image, ChipRevision chip_revision) {
  using enum HalPixelFormat;
  constexpr HalPixelFormat kPlain[] = {YCBCR_420_888, YCBCR_P010, YCBCR_10_PACKED};
  const HalPixelFormat format = image.GetHalPixelFormat();
  const BufferCompression compression = image.GetBufferCompression();
  if (std::ranges::count(kPlain, format) == 0 && !IsHbwcBufferCompression(compression)) {
    return InvalidArgumentErrorBuilder() << "Image format not supported " << image.GetHalImageFormat().ToString();
  }
  if (IsHbwcLossyCompression(compression) && !IsPro(chip_revision)) {
    return InvalidArgumentErrorBuilder() << "Image format not supported " << image.GetHalImageFormat().ToString()
                                         << " for hardware revision " << chip_revision;
  }
  if (image.GetTransport() != BufferTransport::kDmaBuf) {
    return InvalidArgumentErrorBuilder() << "Unsupported transport type = " << TransportToString(image.GetTransport());
  }
  RETURN_IF_ERROR(image.format().IsYuv()) << "Only YUV images are supported in ZTNR merge image DMA engine";
  const auto& chroma_order = image.format().GetInterleavedChromaOrder();
  if (!chroma_order) {
    return InvalidArgumentError(
        "Cannot configure YUV image format related registers without knowing chroma order of the image.");
  }
  if (compression != BufferCompression::kNone && chroma_order == ImageFormat::InterleavedChromaOrder::kCrCb) {
    return InvalidArgumentError("TNR merge does not support NV21 compressed image");
  }
  return OkStatus();
}

}  // namespace

void ZtnrMergeImageDma::Disable(IoEntryBuilder& io) const {
  io.SetBaseOffset(static_cast<uint32_t>(channel_)).Write(kBlock, dma::kEnable, 0).SetBaseOffset(0);
}

StatusOr<uint32_t> ZtnrMergeImageDma::Configure(std::span<const std::shared_ptr<Image>> images, const Options& options,
                                                ChipRevision chip_revision, QmisClient& client,
                                                IoEntryBuilder& io) const {
  const Image& first = *images.front();
  RETURN_IF_ERROR(CheckFormat(first, chip_revision));
  if (options.votf && options.cache_hint != kDmaCacheHintNone && !first.format().Is64ByteAligned()) {
    return InvalidArgumentErrorBuilder() << "Image format not supported " << first.GetHalImageFormat().ToString()
                                         << " When RAI is enabled, stride needs to be 64B aligend.";
  }
  ASSIGN_OR_RETURN(ScalerIoBuffer buffer, MakeScalerIoBuffer({.is_votf = options.votf}, first));
  RETURN_IF_ERROR(dma::CheckFits(buffer.size, std::max(buffer.strides[0], buffer.strides[1])));
  for (const auto& image : images) {
    if (image->format() != first.format()) {
      return InvalidArgumentErrorBuilder() << "The images of a TNR merge batch differ: " << first.format().DebugStr()
                                           << " vs. " << image->format().DebugStr();
    }
    // A buffer can be enrolled only once, and may come back in another role: what is written now is read with the next
    // frame.
    for (const auto& plane : image->buffers()) {
      RETURN_IF_ERROR(client.BufferEnroll(plane, /*dma_read=*/true, /*dma_write=*/true).status());
    }
    RETURN_IF_ERROR(AppendDmaAddresses(*image, client, /*check_buffer_size=*/true, /*read_only=*/!IsOutput(), buffer));
  }

  io.SetBaseOffset(static_cast<uint32_t>(channel_));
  const bool lossless = IsHbwcLosslessCompression(buffer.compression);
  for (uint32_t frame = 0; const ScalerDmaAddresses& addresses : buffer.dma_addresses) {
    dma::WriteAddresses(io, kBlock, dma::kImgBaseAddr, frame, std::span(addresses.frame).first(2));
    if (lossless) dma::WriteAddresses(io, kBlock, dma::kHeaderBaseAddr, frame, addresses.header);
    ++frame;
  }
  io.Write(kBlock, dma::kDataFormat, dma::kYuvFormatField(static_cast<uint32_t>(buffer.yuv_data_format)));
  uint32_t compression = 0;
  if (IsHbwcLossyCompression(buffer.compression)) {
    ASSIGN_OR_RETURN(const uint32_t lossy_size, GetHbwcLossyInfo(buffer.hal_pixel_format));
    io.Write(kBlock, dma::kCompLossyByte32num, dma::kLossySizeField(lossy_size));
    compression = dma::kCompressLossy;
  } else if (lossless) {
    compression = dma::kCompressLossless;
  }
  if (compression != 0 && buffer.is_64_byte_aligned) compression |= dma::kAligned64Bytes;
  io.Write(kBlock, dma::kCompCtrl, compression);
  dma::WriteSize(io, kBlock, buffer.size);
  dma::WriteStrides(io, kBlock, {buffer.strides[0], buffer.strides[1]});
  if (lossless) dma::WriteHeaderStrides(io, kBlock, buffer.header_strides);

  if (IsCurrent()) {
    constexpr RegisterField kLinkEnable{0, 1}, kLinesPerToken{16, 14};
    io.Write(kBlock, dma::kVotfEn, kLinkEnable(options.votf) | kLinesPerToken(options.lines_per_token));
  }
  io.Write(kBlock, dma::kBusinfo, options.cache_hint).Write(kBlock, dma::kMaxMo, ztnr_merge::kMaxOutstanding);
  io.Write(kBlock, dma::kMaxBl, IsOutput() ? ztnr_merge::kWriteBurst : ztnr_merge::kReadBurst);
  io.Write(kBlock, dma::kEnable, 1).SetBaseOffset(0);
  return static_cast<uint32_t>(buffer.dma_addresses.front().frame.front());
}

}  // namespace rezaz
