#include "rezaz/api/image/pixel_format_traits.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using enum PlaneArrangement;
using enum BufferCompression;

// Format, name, arrangement, bits per pixel, stride alignment, compression, uncompressed counterpart.
constexpr PixelFormatTraits kFormats[] = {
    {UNSPECIFIED, "UNSPECIFIED", kEmpty, 0},
    {BLOB, "BLOB", kBlob, 8},
    {RAW10, "RAW10", kRaw, 10},
    {RAW12, "RAW12", kRaw, 12},
    {RAW16, "RAW16", kRaw, 16},
    {Y8, "Y8", kLuma, 8},
    {R_8, "R_8", kLuma, 8},
    {Y16, "Y16", kLuma, 16},
    {Y_HIGH_BIT_DEPTH, "Y_HIGH_BIT_DEPTH", kLuma, 16},
    {RGB_888, "RGB_888", kRgbInterleaved, 24},
    {RGB_PLANAR_16, "RGB_PLANAR_16", kRgbPlanar, 16},

    {YCBCR_420_888, "YCBCR_420_888", kYuv420SemiPlanar, 8, 16},
    {YCRCB_420_SP, "YCRCB_420_SP", kYuv420SemiPlanar, 8, 16},
    {YCBCR_420_VIDEO, "YCBCR_420_VIDEO", kYuv420SemiPlanar, 8, 16},
    {YCBCR_420_VIDEO_307, "YCBCR_420_VIDEO_307", kYuv420SemiPlanar, 8, 16},
    {YCBCR_420_50208, "YCBCR_420_50208", kYuv420SemiPlanar, 8, 16},
    {YCBCR_10_PACKED, "YCBCR_10_PACKED", kYuv420SemiPlanar, 10, 16},
    {YCBCR_10_PACKED_GPU, "YCBCR_10_PACKED_GPU", kYuv420SemiPlanar, 10, 16},
    {YCBCR_P010, "YCBCR_P010", kYuv420SemiPlanar, 16, 16},
    {YV12, "YV12", kYvu420Planar, 8, 16},
    {YCBCR_422_I, "YCBCR_422_I", kYuv422Interleaved, 8, 16},
    {YCBCR_422_12, "YCBCR_422_12", kYuv422SemiPlanar, 12, 16},
    {YCBCR_422_SP_16, "YCBCR_422_SP_16", kYuv422SemiPlanar, 16, 16},

    {YCBCR_420_HBWC, "YCBCR_420_HBWC", kYuv420SemiPlanar, 8, 64, kHbwcLossless, YCBCR_420_888},
    {YCBCR_420_HBWC_L64, "YCBCR_420_HBWC_L64", kYuv420SemiPlanar, 8, 64, kHbwcLossy64, YCBCR_420_888},
    {YCBCR_420_HBWC_L96, "YCBCR_420_HBWC_L96", kYuv420SemiPlanar, 8, 64, kHbwcLossy96, YCBCR_420_888},
    {YCBCR_10_HBWC, "YCBCR_10_HBWC", kYuv420SemiPlanar, 10, 64, kHbwcLossless, YCBCR_10_PACKED},
    {YCBCR_10_HBWC_L64, "YCBCR_10_HBWC_L64", kYuv420SemiPlanar, 10, 64, kHbwcLossy64, YCBCR_10_PACKED},
    {YCBCR_10_HBWC_L96, "YCBCR_10_HBWC_L96", kYuv420SemiPlanar, 10, 64, kHbwcLossy96, YCBCR_10_PACKED},
    {YCBCR_10_HBWC_L128, "YCBCR_10_HBWC_L128", kYuv420SemiPlanar, 10, 64, kHbwcLossy128, YCBCR_10_PACKED},
    {RAW16_HBWC, "RAW16_HBWC", kRaw, 16, 64, kHbwcLossless, RAW16},
    {RAW16_HBWC_L256, "RAW16_HBWC_L256", kRaw, 16, 64, kHbwcLossy64, RAW16},
    {RAW16_HBWC_L384, "RAW16_HBWC_L384", kRaw, 16, 64, kHbwcLossy96, RAW16},
    {RAW12_HBWC_L96, "RAW12_HBWC_L96", kRaw, 12, 64, kHbwcLossy64, RAW12},
    {RAW12_HBWC_L128, "RAW12_HBWC_L128", kRaw, 12, 64, kHbwcLossy96, RAW12},
    {RAW12_HBWC_L160, "RAW12_HBWC_L160", kRaw, 12, 64, kHbwcLossy128, RAW12},
    {YCBCR_420_TILE_6, "YCBCR_420_TILE_6", kYuv420SemiPlanar, 8, 64, kGpuTile, YCBCR_420_888},
    {YCBCR_420_TILE_9, "YCBCR_420_TILE_9", kYuv420SemiPlanar, 8, 64, kGpuTile, YCBCR_420_888},
    {YCBCR_P010_TILE_6, "YCBCR_P010_TILE_6", kYuv420SemiPlanar, 16, 64, kGpuTile, YCBCR_P010},
    {YCBCR_P010_TILE_9, "YCBCR_P010_TILE_9", kYuv420SemiPlanar, 16, 64, kGpuTile, YCBCR_P010},

    {IMPLEMENTATION_DEFINED, "IMPLEMENTATION_DEFINED"},
    {SERVICE_0E, "SERVICE_0E"},
    {SERVICE_27, "SERVICE_27"},
    {GRALLOC_2D, "GRALLOC_2D"},
    {JPEG_INPUT, "JPEG_INPUT"},
};

}  // namespace

PixelFormatTraits GetPixelFormatTraits(HalPixelFormat format) {
  for (const PixelFormatTraits& traits : kFormats) {
    if (traits.format == format) return traits;
  }
  return {.format = format, .name = ""};
}

}  // namespace rezaz
