/*
 * Turns an image into the layout and device addresses that a scaler's DMA is programmed with.
 * MakeScalerIoBuffer picks the hardware format and plane count and collects the strides.
 * AppendDmaAddresses then relies on that plane count and compression to enrol the buffers and add
 * one address entry per call, so it runs second, once per image in batch order. Both place a
 * component through SlotOf, which keeps strides and addresses in step. On-the-fly images pass
 * through both without touching a buffer.
 */
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_io_buffer.h"

#include <optional>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

using Content = ImageFormat::ComponentContent;

struct Slot {
  int32_t plane;
  bool is_header;
};

// Plain luma and compressed payload share a slot, since a compressed image keeps its headers in a
// separate array. The callers skip a component that gets no slot.
std::optional<Slot> SlotOf(Content content) {
  switch (content) {
    case Content::kLuma:
    case Content::kLumaPayload: return Slot{0, false};
    case Content::kCb:
    case Content::kChromaPayload: return Slot{1, false};
    case Content::kCr: return Slot{2, false};
    case Content::kLumaHeader: return Slot{0, true};
    case Content::kChromaHeader: return Slot{1, true};
    default: return std::nullopt;
  }
}

// 0 for a layout whose planes no DMA addresses.
int32_t PlaneCount(ScalerYuvDataFormat format) {
  // A layout may have a hardware number and still count 0, as kYuv422Of12Bits does;
  // MakeScalerIoBuffer turns that into an error.
  switch (format) {
    case ScalerYuvDataFormat::kNone:
    case ScalerYuvDataFormat::kYuv422Of12Bits: return 0;
    case ScalerYuvDataFormat::kYuyv: return 1;
    case ScalerYuvDataFormat::kThreePlanes: return 3;
    default: return 2;
  }
}

bool HasNoMemory(const Image& image) { return image.GetTransport() == BufferTransport::kOnTheFly; }

Status CheckBufferSize(const Image& image, const ImageFormat::Component& component) {
  const int64_t row_bytes = int64_t{component.size.width} * component.pixel_stride * component.bits_per_pixel / 8;
  // The last row needs only its pixels, not the whole stride: 100 8-bit pixels by 50 rows at a
  // stride of 128 need 128 * 49 + 100 = 6372 bytes.
  const int64_t expected = int64_t{component.row_stride_bytes} * (component.size.height - 1) + row_bytes;
  // Signed, so that an offset beyond the end of the buffer gives a negative size and fails the
  // comparison instead of wrapping to a huge one.
  const int64_t actual = static_cast<int64_t>(image.buffers()[component.buffer_index]->GetSize()) - component.offset;
  if (actual >= expected) return OkStatus();
  std::vector<std::string> buffers;
  for (const auto& buffer : image.buffers()) {
    buffers.push_back(StrCat("index[", buffers.size(), "/", image.GetNumBuffers() - 1, "] ", buffer->DebugStr()));
  }
  return InvalidArgumentErrorBuilder() << "(actual_buffer_size=" << actual << ", expected_buffer_size=" << expected
                                       << ") Buffer at index[" << component.buffer_index
                                       << "] does NOT satisfy requirements for component "
                                       << ImageFormat::ComponentContentToString(component.content)
                                       << ". Expected format: " << image.format().DebugStrVerbose()
                                       << ", but got buffers: " << StrJoin(buffers, ", ") << ".";
}

}  // namespace

ScalerYuvDataFormat GetScalerYuvDataFormat(const Image& image) {
  using enum HalPixelFormat;
  using enum ScalerYuvDataFormat;
  if (HasNoMemory(image)) return kNone;
  const bool u_first = image.format().GetInterleavedChromaOrder() == ImageFormat::InterleavedChromaOrder::kCbCr;
  switch (image.GetHalPixelFormat()) {
    case YCBCR_422_I: return kYuyv;
    case YCBCR_420_888:
      // Only this format decides by the image's plane count; with other than three planes it is
      // taken as two, ordered by the interleaved chroma.
      if (image.format().GetNumPlanes() == 3) return kThreePlanes;
      [[fallthrough]];
    case YCBCR_420_HBWC:
    case YCBCR_420_HBWC_L64:
    case YCBCR_420_HBWC_L96:
    case YCBCR_420_VIDEO:
    case YCBCR_420_50208: return u_first ? kTwoPlanesUv : kTwoPlanesVu;
    case YCBCR_P010:
    case YCBCR_10_HBWC:
    case YCBCR_10_HBWC_L64:
    case YCBCR_10_HBWC_L96:
    case YCBCR_10_HBWC_L128: return u_first ? kP010Uv : kP010Vu;
    case YV12: return kThreePlanes;
    case YCBCR_422_12: return kYuv422Of12Bits;
    case YCBCR_422_SP_16: return u_first ? kTwoPlanes422Uv : kTwoPlanes422Vu;
    case YCBCR_10_PACKED: return u_first ? kPacked10Uv : kPacked10Vu;
    default: return kNone;
  }
}

StatusOr<ScalerIoBuffer> MakeScalerIoBuffer(const ScalerIoOptions& options, const Image& image) {
  ScalerIoBuffer io{.size = image.GetSize(), .options = options};
  // The remaining fields keep their defaults, so an on-the-fly buffer reports kYuyv and one plane,
  // not kNone. Empty dma_addresses tell it apart from a real kYuyv image.
  if (HasNoMemory(image)) return io;
  const ImageFormat& format = image.format();
  if (!format.IsYuv(/*verbose=*/false).ok()) {
    return InvalidArgumentError("Scaler IO buffer must be either YUV format or OTF.");
  }
  io.yuv_data_format = GetScalerYuvDataFormat(image);
  io.plane_count = PlaneCount(io.yuv_data_format);
  if (io.plane_count == 0) {
    return InvalidArgumentErrorBuilder() << "Cannot get corresspoond ScalerYuvDataFormat for " << image.DebugStr();
  }
  io.compression = image.GetBufferCompression();
  io.hal_pixel_format = format.GetHalPixelFormat();
  io.is_64_byte_aligned = format.Is64ByteAligned();
  for (const ImageFormat::Component& component : format.components()) {
    const std::optional<Slot> slot = SlotOf(component.content);
    // There are strides for luma and one chroma plane only. Cr, in slot 2, is dropped here
    // although its address is still recorded for three-plane layouts.
    if (!slot || slot->plane >= io.strides.size()) continue;
    (slot->is_header ? io.header_strides : io.strides)[slot->plane] = component.row_stride_bytes;
  }
  return io;
}

Status AppendDmaAddresses(const Image& image, QmisClient& device, bool check_buffer_size, bool read_only,
                          ScalerIoBuffer& io_buffer) {
  if (HasNoMemory(image)) return OkStatus();
  ScalerDmaAddresses addresses;
  // By buffer index, where 0 means not enrolled yet. Components that share a buffer thus share one
  // enrolment and differ only by their offsets.
  absl::InlinedVector<uint64_t, 3> enrolled(image.GetNumBuffers());
  for (const ImageFormat::Component& component : image.format().components()) {
    const std::optional<Slot> slot = SlotOf(component.content);
    if (!slot || slot->plane >= io_buffer.plane_count) continue;
    // The size formula assumes plain rows of pixels, which compressed payloads and headers do not
    // have.
    if (check_buffer_size && io_buffer.compression == BufferCompression::kNone) {
      RETURN_IF_ERROR(CheckBufferSize(image, component));
    }
    uint64_t& address = enrolled[component.buffer_index];
    if (address == 0) {
      const std::shared_ptr<Buffer>& buffer = image.buffers()[component.buffer_index];
      ASSIGN_OR_RETURN(address, read_only ? device.BufferEnrollReadOnly(buffer)
                                          : device.BufferEnroll(buffer, /*dma_read=*/false, /*dma_write=*/true));
    }
    (slot->is_header ? addresses.header[slot->plane] : addresses.frame[slot->plane]) = address + component.offset;
  }
  // Reached only when every component succeeded, so a failure adds no partial entry for the frame.
  io_buffer.dma_addresses.push_back(addresses);
  return OkStatus();
}

}  // namespace rezaz
