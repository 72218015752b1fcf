/*
 * Writes the registers of one DMA channel, either the scaler's input or the output of a chain. The
 * constructor fixes the channel's base offset, and Configure then writes addresses, format, link
 * and compression relative to it. The link step may move the builder to another base, so Configure
 * sets it again before the last step. Both Configure and Disable leave the builder at the
 * channel's base, and the caller has to reset it.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_dma.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/dma_register_group.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"

namespace rezaz {
namespace {

constexpr int64_t kFirstOutputBase = 0x2000;
constexpr int64_t kOutputSpacing = 0x200;
constexpr int64_t kInputBase = 0x1800;
// On that chip the input's registers are split: ConfigureVotf writes the link and bus registers at
// kInputBase, the other steps write here.
constexpr int64_t kOlderInputBase = 0x3000;  // but for its link and bus registers

constexpr uint32_t kShortBurst = 4;
constexpr uint32_t kLongBurst = 16;

// Of the input's bus register.
constexpr uint32_t kReadPastCache = 0;
constexpr uint32_t kReadThroughCache = 1;
constexpr uint32_t kReadWholeCacheLines = 2;

// Of the link registers.
constexpr RegisterField kLinesPerToken{16, 14};
constexpr uint32_t kLinkEnable = 1;
constexpr uint32_t kLinkStall = 2;

}  // namespace

ScalerDma::ScalerDma(Kind kind, int32_t block, ChipRevision chip_revision, uint32_t chain)
    : kind_(kind),
      block_(block),
      has_lossy_compression_(IsPro(chip_revision)),
      base_offset_(kind != Kind::kInput   ? kFirstOutputBase + kOutputSpacing * chain
                   : IsPro(chip_revision) ? kInputBase
                                          : kOlderInputBase) {}

void ScalerDma::Disable(IoEntryBuilder& io) const { io.SetBaseOffset(base_offset_).Write(block_, dma::kEnable, 0); }

Status ScalerDma::Configure(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const {
  io.SetBaseOffset(base_offset_).Write(block_, dma::kEnable, 1);
  ConfigureAddresses(buffer, io);
  ConfigureFormat(buffer, io);
  ConfigureVotf(buffer, io);
  // For the input of the older chip, ConfigureVotf has left the offset at 0x1800 instead of
  // 0x3000.
  return ConfigureCompression(buffer, io.SetBaseOffset(base_offset_));
}

void ScalerDma::ConfigureAddresses(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const {
  const bool has_headers =
      buffer.compression == BufferCompression::kHbwcLossless || buffer.compression == BufferCompression::kGpuTile;
  // The position in the list is the number of the frame within the batch, so the order of the
  // addresses matters.
  for (uint32_t frame = 0; const ScalerDmaAddresses& addresses : buffer.dma_addresses) {
    dma::WriteAddresses(io, block_, dma::kImgBaseAddr, frame, addresses.frame);
    if (has_headers) dma::WriteAddresses(io, block_, dma::kHeaderBaseAddr, frame, addresses.header);
    ++frame;
  }
}

void ScalerDma::ConfigureFormat(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const {
  dma::WriteSize(io, block_, buffer.size);
  // The third plane takes the stride of the second, as the buffer holds one stride for luma and
  // one for chroma.
  dma::WriteStrides(io, block_, {buffer.strides[0], buffer.strides[1], buffer.strides[1]});
  // The enum's value goes into the register as it is, so the two have to agree.
  io.Write(block_, dma::kDataFormat, dma::kYuvFormatField(static_cast<uint32_t>(buffer.yuv_data_format)));
  if (IsHbwcLosslessCompression(buffer.compression)) dma::WriteHeaderStrides(io, block_, buffer.header_strides);
}

void ScalerDma::ConfigureVotf(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const {
  const bool linked = buffer.options.is_votf;
  if (kind_ == Kind::kPipeOutput) {
    // The stall bit is left out for GPU tiles. Without a link the register is set to 0, which also
    // clears what an earlier batch left.
    const uint32_t when_linked = kLinkEnable | (buffer.compression == BufferCompression::kGpuTile ? 0 : kLinkStall);
    io.Write(block_, dma::kBusinfo, 0).Write(block_, dma::kVotfEn, linked ? when_linked : 0);
  }
  if (kind_ != Kind::kInput) return;

  // Both strides must be multiples of 64 to read whole lines: 1920 is 30 times 64 and qualifies,
  // 1928 leaves 8 and falls back to kReadThroughCache.
  const bool whole_lines = buffer.strides[0] % 64 == 0 && buffer.strides[1] % 64 == 0;
  if (buffer.options.has_ssmt_config && !whole_lines) {
    LOG_EVERY_N_SEC(WARNING, 5) << "config RCAI, image y stride is " << buffer.strides[0] << ", uv stride is "
                                << buffer.strides[1];
  }
  const uint32_t with_cache = whole_lines ? kReadWholeCacheLines : kReadThroughCache;
  io.SetBaseOffset(kInputBase)
      .Write(block_, dma::kBusinfo, buffer.options.has_ssmt_config ? with_cache : kReadPastCache);
  // The lines per token are written with or without a link: 4 for a buffer with HBWC compression,
  // 1 for others.
  io.Write(block_, dma::kVotfEn,
           (linked ? kLinkEnable : 0) | kLinesPerToken(IsHbwcBufferCompression(buffer.compression) ? 4 : 1));
}

Status ScalerDma::ConfigureCompression(const ScalerIoBuffer& buffer, IoEntryBuilder& io) const {
  uint32_t control = 0;
  uint32_t burst = kLongBurst;
  if (IsHbwcLossyCompression(buffer.compression)) {
    // Returns with the earlier writes already in the builder, so the caller must not submit it
    // after an error.
    if (!has_lossy_compression_) return InvalidArgumentError("On ruz, Lossy hbwc is not supported");
    ASSIGN_OR_RETURN(const uint32_t lossy_size, GetHbwcLossyInfo(buffer.hal_pixel_format));
    io.Write(block_, dma::kCompLossyByte32num, dma::kLossySizeField(lossy_size));
    control = dma::kCompressLossy | (buffer.is_64_byte_aligned ? dma::kAligned64Bytes : 0);
  } else if (buffer.compression == BufferCompression::kHbwcLossless) {
    // Lossless buffers get the 64-byte flag in each case, while for lossy ones it depends on the
    // buffer.
    control = dma::kCompressLossless | dma::kAligned64Bytes;
  } else if (buffer.compression == BufferCompression::kGpuTile) {
    control = dma::kCompressGpuTile;
    burst = kShortBurst;
  } else if (buffer.options.has_ssmt_config) {
    burst = kShortBurst;
  }
  // Written for plain buffers too, where control is 0, so that no compression mode remains from an
  // earlier batch.
  io.Write(block_, dma::kCompCtrl, control).Write(block_, dma::kMaxBl, burst);
  return OkStatus();
}

}  // namespace rezaz
