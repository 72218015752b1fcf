// Pixel formats, what is known of each, and how compressed formats relate to plain ones.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "rezaz/api/memory/buffer.h"

namespace rezaz {

// A name that ends in its own number stands for a format that is passed through without being looked into.
enum class HalPixelFormat : uint32_t {
  // The platform's numbers.
  RGB_888 = 0x3,
  YCRCB_420_SP = 0x11,
  YCBCR_422_I = 0x14,
  RAW16 = 0x20,
  BLOB = 0x21,
  IMPLEMENTATION_DEFINED = 0x22,
  YCBCR_420_888 = 0x23,
  RAW10 = 0x25,
  RAW12 = 0x26,
  YCBCR_P010 = 0x36,
  R_8 = 0x38,
  Y8 = 0x20203859,
  Y16 = 0x20363159,
  YV12 = 0x32315659,

  // Video and compressed formats that graphics buffers know too.
  YCBCR_420_HBWC = 0x131,
  YCBCR_10_HBWC = 0x133,
  YCBCR_420_HBWC_L64 = 0x150,
  YCBCR_420_HBWC_L96 = 0x151,
  YCBCR_10_HBWC_L64 = 0x170,
  YCBCR_10_HBWC_L96 = 0x171,
  YCBCR_10_HBWC_L128 = 0x172,
  YCBCR_420_VIDEO = 0x301,
  YCBCR_420_VIDEO_307 = 0x307,
  YCBCR_420_50208 = 0x50208,

  // Our own.
  UNSPECIFIED = 0x40000000,
  RAW16_HBWC = 0x40000001,
  RAW16_HBWC_L256 = 0x40000002,
  RAW16_HBWC_L384 = 0x40000003,
  Y_HIGH_BIT_DEPTH = 0x40000005,
  YCBCR_422_12 = 0x40000006,
  RAW12_HBWC_L96 = 0x40000008,
  RAW12_HBWC_L128 = 0x40000009,
  RAW12_HBWC_L160 = 0x4000000A,
  SERVICE_0E = 0x4000000E,
  YCBCR_420_TILE_6 = 0x40000020,
  YCBCR_420_TILE_9 = 0x40000021,
  YCBCR_P010_TILE_6 = 0x40000022,
  YCBCR_P010_TILE_9 = 0x40000023,
  YCBCR_422_SP_16 = 0x40000024,
  SERVICE_27 = 0x40000027,
  RGB_PLANAR_16 = 0x40000029,
  YCBCR_10_PACKED = 0x4000002A,
  GRALLOC_2D = 0x4000002D,
  YCBCR_10_PACKED_GPU = 0x40000032,
  JPEG_INPUT = 0x40000040,
};

// The enumerator's name, else "0x" and eight hexadecimal digits; fit for file names.
std::string FormatToString(HalPixelFormat format);

// Bits of one sample (of one pixel for RGB_888); 0 for a format without a layout.
int BitsPerPixel(HalPixelFormat format);

// Compressed formats count too. A YUV format has chroma: Y8 and Y16 are none.
bool IsRawFormat(HalPixelFormat format);
bool IsYuvFormat(HalPixelFormat format);

int GetDefaultNumBuffers(HalPixelFormat format);
// In bytes. Only lossless HBWC formats have one for their headers.
int GetDefaultStrideAlignment(HalPixelFormat format);
std::optional<int> GetDefaultHeaderStrideAlignment(HalPixelFormat format);

BufferCompression HalPixelFormatToBufferCompression(HalPixelFormat format);
bool IsHbwcBufferCompression(BufferCompression compression);
bool IsHbwcLosslessCompression(BufferCompression compression);
bool IsHbwcLossyCompression(BufferCompression compression);
bool IsHbwcFormat(HalPixelFormat format);
bool IsGpuTileFormat(HalPixelFormat format);
bool IsCompressedFormat(HalPixelFormat format);

// A format without a counterpart stays as it is. 10-bit HBWC becomes YCBCR_10_PACKED, which the framework does not
// know: report it as YCBCR_P010.
HalPixelFormat ToCompressedFormat(HalPixelFormat format, BufferCompression compression);
HalPixelFormat CompressedFormatToNonCompressedFormat(HalPixelFormat format);

// Whether the graphics allocator would compress the format unless it is told not to.
bool RequiresNoCompressionUsage(HalPixelFormat format);

// A pixel format with the choices about its layout that do not depend on the size.
class HalImageFormat {
 public:
  HalImageFormat() = default;
  HalImageFormat(HalPixelFormat format, std::optional<int> stride_alignment = std::nullopt,
                 std::optional<int> num_buffers = std::nullopt)
      : format_(format), stride_alignment_(stride_alignment), num_buffers_(num_buffers) {}

  HalPixelFormat GetHalPixelFormat() const { return format_; }

  // As given. In comparisons an absent option equals only an absent one.
  const std::optional<int>& stride_alignment() const { return stride_alignment_; }
  const std::optional<int>& num_buffers() const { return num_buffers_; }

  // As given, else the pixel format's default.
  int GetStrideAlignment() const;
  int GetNumBuffers() const;
  std::optional<int> GetHeaderStrideAlignment() const;

  std::string ToString() const;

  friend bool operator==(const HalImageFormat&, const HalImageFormat&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const HalImageFormat& format) {
    return H::combine(std::move(state), format.format_, format.stride_alignment_.value_or(0),
                      format.num_buffers_.value_or(0));
  }

 private:
  HalPixelFormat format_ = HalPixelFormat::UNSPECIFIED;
  std::optional<int> stride_alignment_;
  std::optional<int> num_buffers_;
};

// Both keep the options.
HalImageFormat ToCompressedFormat(const HalImageFormat& format, BufferCompression compression);
HalImageFormat CompressedFormatToNonCompressedFormat(const HalImageFormat& format);

}  // namespace rezaz
