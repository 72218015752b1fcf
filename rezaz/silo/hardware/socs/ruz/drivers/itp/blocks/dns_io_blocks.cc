/*
 * Programs the read DMA that takes a batch of raw images into the DNS block, and the sizes and
 * enables by which that block passes them on. Format, stride and compression are worked out once
 * from the first image; the rest of the batch adds nothing but addresses, one register slot per
 * image. The two chip families differ in register names and offsets, so a table of descriptors is
 * picked first and the same steps run on either. Checks and writes alternate, so an error return
 * can leave entries in the builder and buffers enrolled.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/dns_io_blocks.h"

#include <optional>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/dma_register_group.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_register_blocks.h"

namespace rezaz {
namespace {

using Content = ImageFormat::ComponentContent;

// One shape for both register layouts, so that ConfigureDnsReadDma needs no branch per register.
// The last two are indexed by the position of the image in its batch.
struct ReadDmaRegisters {
  RegisterDescriptor enable, compression, data_format, width, height, stride, header_stride, address, header_address;
};

constexpr ReadDmaRegisters kProReadDma{
    {"dns", "byr_rdma_byr_in_en", 0x1800},
    {"dns", "byr_rdma_byr_in_comp_control", 0x1804},
    {"dns", "byr_rdma_byr_in_data_format", 0x1810},
    {"dns", "byr_rdma_byr_in_width", 0x1820},
    {"dns", "byr_rdma_byr_in_height", 0x1824},
    {"dns", "byr_rdma_byr_in_img_stride_1p", 0x1828},
    {"dns", "byr_rdma_byr_in_header_stride_1p", 0x1834},
    {"dns", "byr_rdma_byr_in_img_base_addr_1p_fro", 0x1850, 16},
    {"dns", "byr_rdma_byr_in_header_base_addr_1p_fro", 0x1910, 16},
};
constexpr RegisterDescriptor kProLossySize{"dns", "byr_rdma_byr_in_comp_lossy_byte32num", 0x1818};

// The initializers go by position and have one type, so two swapped lines would compile and send a
// value to the wrong register.
constexpr ReadDmaRegisters kOlderReadDma{
    {"dns", "rdma_bayer_en"},
    {"dns", "rdma_bayer_comp_control"},
    {"dns", "rdma_bayer_data_format"},
    {"dns", "rdma_bayer_width"},
    {"dns", "rdma_bayer_height"},
    {"dns", "rdma_bayer_img_stride_1p"},
    {"dns", "rdma_bayer_header_stride_1p"},
    {"dns", "rdma_bayer_img_base_addr_1p_fro"},
    {"dns", "rdma_bayer_header_base_addr_1p_fro"},
};

// Goes into the data format register together with the code from GetDataFormat: 12-bit RAW gives
// 0x0B | 0x200000 = 0x20000B.
constexpr uint32_t kDataFormatFixedBits = 1 << 21;

StatusOr<uint32_t> GetDataFormat(int32_t bits_per_pixel, bool compressed) {
  switch (bits_per_pixel) {
    // Compression changes the code at 16 bits only; at 12 and 10 bits the compression register
    // alone tells the two cases apart.
    case 16: return compressed ? 0x1C : 0x1E;
    case 12: return 0x0B;
    case 10: return 0x07;
    default:
      return InvalidArgumentErrorBuilder()
             << bits_per_pixel << " bit-per-pixel RAW is not supported or implemented yet.";
  }
}

// Lossy compression is accepted on the Pro alone. On the older chip it falls through to the last
// branch and is refused, like any other kind that is neither lossless nor kNone.
Status WriteCompression(bool is_pro, const Image& image, const RegisterDescriptor& control, IoEntryBuilder& io) {
  const BufferCompression compression = image.GetBufferCompression();
  uint32_t mode = 0;
  if (IsHbwcLosslessCompression(compression)) {
    mode = dma::kCompressLossless;
  } else if (is_pro && IsHbwcLossyCompression(compression)) {
    ASSIGN_OR_RETURN(const uint32_t lossy_size, GetHbwcLossyInfo(image.GetHalPixelFormat()));
    io.Write(kDnsBlock, kProLossySize, dma::kLossySizeField(lossy_size));
    mode = dma::kCompressLossy;
  } else if (compression != BufferCompression::kNone) {
    return InvalidArgumentErrorBuilder() << "Buffer compression type: " << CompressionToString(compression)
                                         << " not supported";
  }
  // The Pro takes the alignment from the image format, so an uncompressed image can have the bit
  // too. The older chip ties it to compression: an uncompressed image writes 0 here.
  const bool aligned = is_pro ? image.format().Is64ByteAligned() : mode != 0;
  io.Write(kDnsBlock, control, mode | (aligned ? dma::kAligned64Bytes : 0));
  return OkStatus();
}

// Enrols the buffer that holds the component and writes where the component starts in it: a buffer
// enrolled at 0x10000 with a component at offset 0x400 gives 0x10400. Pixels and header may lie in
// one buffer, which is then enrolled once for each.
Status WriteAddress(const Image& image, const ImageFormat::Component& component, const RegisterDescriptor& reg,
                    QmisClient& client, IoEntryBuilder& io) {
  const std::shared_ptr<Buffer>& buffer = image.buffers()[component.buffer_index];
  // Measured against what the image's own format asks for the whole buffer, not just for this
  // component, and before enrolment, so that the DMA is not given a buffer shorter than its
  // format.
  if (buffer->GetSize() < image.format().GetBufferSizes()[component.buffer_index]) {
    return InvalidArgumentErrorBuilder() << "A buffer of " << buffer->GetSize() << " bytes is too small for "
                                         << image.format().DebugStr();
  }
  ASSIGN_OR_RETURN(const uint64_t address, client.BufferEnrollReadOnly(buffer));
  io.Write(kDnsBlock, reg, address + component.offset);
  return OkStatus();
}

}  // namespace

Status ConfigureDnsReadDma(ChipRevision chip_revision, std::span<const std::shared_ptr<Image>> images,
                           QmisClient& client, IoEntryBuilder& io) {
  const bool is_pro = IsPro(chip_revision);
  const ReadDmaRegisters& registers = is_pro ? kProReadDma : kOlderReadDma;
  // The span must not be empty, since front() has no defined result then.
  const Image& first = *images.front();
  const ImageFormat& format = first.format();
  if (!format.IsRaw(/*verbose=*/false).ok())
    return InvalidArgumentError("Only raw images are supported in DNS RDMA block");
  const bool compressed = first.GetBufferCompression() != BufferCompression::kNone;
  // A compressed image keeps its pixels in a payload component, lossless or lossy; asking for kRaw
  // is for plain images.
  ASSIGN_OR_RETURN(const auto pixels, format.GetComponentFor(compressed ? Content::kRawPayload : Content::kRaw));
  ASSIGN_OR_RETURN(const uint32_t data_format, GetDataFormat(pixels.bits_per_pixel, compressed));
  // The last check before the first write: a failure up to here leaves the builder as it was, its
  // base offset included.
  RETURN_IF_ERROR(dma::CheckFits(format.GetSize(), pixels.row_stride_bytes));

  io.SetBaseOffset(kShadowBankOffset).Write(kDnsBlock, registers.enable, 1);
  RETURN_IF_ERROR(WriteCompression(is_pro, first, registers.compression, io));
  io.Write(kDnsBlock, registers.data_format, data_format | kDataFormatFixedBits);
  io.Write(kDnsBlock, registers.width, format.GetWidth()).Write(kDnsBlock, registers.height, format.GetHeight());
  io.Write(kDnsBlock, registers.stride, pixels.row_stride_bytes);
  std::optional<ImageFormat::Component> header;
  // Lossless images alone get a header. For the others it stays empty, which also skips the header
  // addresses in the loop below.
  if (IsHbwcLosslessCompression(first.GetBufferCompression())) {
    ASSIGN_OR_RETURN(header, format.GetComponentFor(Content::kRawHeader));
    io.Write(kDnsBlock, registers.header_stride, dma::kHeaderStrideField(header->row_stride_bytes));
  }

  for (uint32_t k = 0; k < images.size(); ++k) {
    const Image& image = *images[k];
    // The stride registers and the component offsets come from the first image and serve the whole
    // batch, so an image laid out differently would be read from the wrong places.
    if (image.format().components() != format.components()) {
      return InvalidArgumentErrorBuilder()
             << "The frames of a batch differ: " << format.DebugStr() << " and " << image.format().DebugStr();
    }
    RETURN_IF_ERROR(WriteAddress(image, pixels, registers.address[k], client, io));
    if (header) RETURN_IF_ERROR(WriteAddress(image, *header, registers.header_address[k], client, io));
  }
  return OkStatus();
}

// The two chips pack the size in opposite order. For 4000x3000 the older one gets the height on
// top, 0x0BB80FA0, and the Pro the width, 0x0FA00BB8. A side must stay below 65536, or it spills
// out of its half.
void ConfigureDnsOutputFifo(ChipRevision chip_revision, Size size, IoEntryBuilder& io) {
  io.SetBaseOffset(kShadowBankOffset);
  if (!IsPro(chip_revision)) {
    io.Write(kDnsBlock, {"dns", "coutfifo_main_coutfifo_enable"}, 1);
    io.Write(kDnsBlock, {"dns", "coutfifo_main_image_dimensions"}, size.height << 16 | size.width);
    return;
  }
  io.Write(kDnsBlock, {"dns", "yuv_coutfifo0_enable", 0x1300}, 1);
  io.Write(kDnsBlock, {"dns", "chain_img_size", 0x200}, size.width << 16 | size.height);
  // The same size goes to both blocks, so a change to one write has to be made to the other.
  io.Write(kItpBlock, {"itp", "chain_img_size", 0x200}, size.width << 16 | size.height);
}

}  // namespace rezaz
