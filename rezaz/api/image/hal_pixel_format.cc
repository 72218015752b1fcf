#include "rezaz/api/image/hal_pixel_format.h"

#include <fmt/format.h>

#include "rezaz/api/image/pixel_format_traits.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

constexpr int kHbwcHeaderStrideAlignment = 16;

struct CompressedFormats {
  HalPixelFormat plain;
  HalPixelFormat lossless;
  HalPixelFormat lossy64;
  HalPixelFormat lossy96;
  HalPixelFormat lossy128;
};

// A format that has no variant for 128 bytes a block takes one that the links between the hardware blocks accept.
constexpr CompressedFormats kCompressedFormats[] = {
    {YCBCR_420_888, YCBCR_420_HBWC, YCBCR_420_HBWC_L64, YCBCR_420_HBWC_L96, YCBCR_420_HBWC_L64},
    {YCBCR_420_VIDEO, YCBCR_420_HBWC, YCBCR_420_HBWC_L64, YCBCR_420_HBWC_L96, YCBCR_420_HBWC_L64},
    {YCBCR_10_PACKED, YCBCR_10_HBWC, YCBCR_10_HBWC_L64, YCBCR_10_HBWC_L96, YCBCR_10_HBWC_L128},
    {YCBCR_P010, YCBCR_10_HBWC, YCBCR_10_HBWC_L64, YCBCR_10_HBWC_L96, YCBCR_10_HBWC_L128},
    {RAW16, RAW16_HBWC, RAW16_HBWC_L256, RAW16_HBWC_L384, RAW16_HBWC_L384},
    {RAW12, RAW12, RAW12_HBWC_L96, RAW12_HBWC_L128, RAW12_HBWC_L160},
};

}  // namespace

std::string FormatToString(HalPixelFormat format) {
  const std::string_view name = GetPixelFormatTraits(format).name;
  return name.empty() ? fmt::format("0x{:08x}", EnumToValue(format)) : std::string(name);
}

int BitsPerPixel(HalPixelFormat format) { return GetPixelFormatTraits(format).bits_per_pixel; }

bool IsRawFormat(HalPixelFormat format) { return GetPixelFormatTraits(format).arrangement == PlaneArrangement::kRaw; }

bool IsYuvFormat(HalPixelFormat format) {
  return GetPixelFormatTraits(format).arrangement >= PlaneArrangement::kYuv422Interleaved;
}

int GetDefaultNumBuffers(HalPixelFormat) { return 1; }

int GetDefaultStrideAlignment(HalPixelFormat format) { return GetPixelFormatTraits(format).stride_alignment; }

std::optional<int> GetDefaultHeaderStrideAlignment(HalPixelFormat format) {
  if (!IsHbwcLosslessCompression(HalPixelFormatToBufferCompression(format))) return std::nullopt;
  return kHbwcHeaderStrideAlignment;
}

BufferCompression HalPixelFormatToBufferCompression(HalPixelFormat format) {
  return GetPixelFormatTraits(format).compression;
}

bool IsHbwcBufferCompression(BufferCompression compression) {
  return IsHbwcLosslessCompression(compression) || IsHbwcLossyCompression(compression);
}

bool IsHbwcLosslessCompression(BufferCompression compression) {
  return compression == BufferCompression::kHbwcLossless;
}

bool IsHbwcLossyCompression(BufferCompression compression) {
  return compression == BufferCompression::kHbwcLossy64 || compression == BufferCompression::kHbwcLossy96 ||
         compression == BufferCompression::kHbwcLossy128;
}

bool IsHbwcFormat(HalPixelFormat format) { return IsHbwcBufferCompression(HalPixelFormatToBufferCompression(format)); }

bool IsGpuTileFormat(HalPixelFormat format) {
  return HalPixelFormatToBufferCompression(format) == BufferCompression::kGpuTile;
}

bool IsCompressedFormat(HalPixelFormat format) {
  return HalPixelFormatToBufferCompression(format) != BufferCompression::kNone;
}

HalPixelFormat ToCompressedFormat(HalPixelFormat format, BufferCompression compression) {
  for (const CompressedFormats& formats : kCompressedFormats) {
    if (formats.plain != format) continue;
    switch (compression) {
      case BufferCompression::kHbwcLossless: return formats.lossless;
      case BufferCompression::kHbwcLossy64: return formats.lossy64;
      case BufferCompression::kHbwcLossy96: return formats.lossy96;
      case BufferCompression::kHbwcLossy128: return formats.lossy128;
      default: return format;
    }
  }
  return format;
}

HalPixelFormat CompressedFormatToNonCompressedFormat(HalPixelFormat format) {
  return GetPixelFormatTraits(format).uncompressed;
}

bool RequiresNoCompressionUsage(HalPixelFormat format) { return format == YCBCR_420_888 || format == YCBCR_P010; }

int HalImageFormat::GetStrideAlignment() const {
  return stride_alignment_.has_value() ? *stride_alignment_ : GetDefaultStrideAlignment(format_);
}

int HalImageFormat::GetNumBuffers() const { return num_buffers_.value_or(GetDefaultNumBuffers(format_)); }

std::optional<int> HalImageFormat::GetHeaderStrideAlignment() const { return GetDefaultHeaderStrideAlignment(format_); }

std::string HalImageFormat::ToString() const {
  std::string text = FormatToString(format_);
  if (stride_alignment_.has_value()) text += fmt::format(" stride_alignment {}", *stride_alignment_);
  if (num_buffers_.has_value()) text += fmt::format(" num_buffers {}", *num_buffers_);
  return text;
}

HalImageFormat ToCompressedFormat(const HalImageFormat& format, BufferCompression compression) {
  return {ToCompressedFormat(format.GetHalPixelFormat(), compression), format.stride_alignment(), format.num_buffers()};
}

HalImageFormat CompressedFormatToNonCompressedFormat(const HalImageFormat& format) {
  return {CompressedFormatToNonCompressedFormat(format.GetHalPixelFormat()), format.stride_alignment(),
          format.num_buffers()};
}

}  // namespace rezaz
