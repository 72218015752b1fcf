// The table behind the questions about pixel formats and behind the layout of images. For this folder only.
#pragma once

#include <string_view>

#include "rezaz/api/image/hal_pixel_format.h"

namespace rezaz {

// Which components a format has and how they are spread over planes, compression aside.
enum class PlaneArrangement {
  kOpaque,  // not known to us
  kEmpty,
  kBlob,
  kRaw,
  kLuma,
  kRgbInterleaved,
  kRgbPlanar,
  // YUV formats.
  kYuv422Interleaved,  // Y Cb Y Cr
  kYuv422SemiPlanar,
  kYuv420SemiPlanar,
  kYuv420Planar,  // luma, Cb, Cr
  kYvu420Planar,  // luma, Cr, Cb
};

struct PixelFormatTraits {
  HalPixelFormat format;
  std::string_view name;
  PlaneArrangement arrangement = PlaneArrangement::kOpaque;
  int bits_per_pixel = 0;
  int stride_alignment = 1;
  BufferCompression compression = BufferCompression::kNone;
  HalPixelFormat uncompressed = format;
};

// An opaque format without a name for a number that is no enumerator.
PixelFormatTraits GetPixelFormatTraits(HalPixelFormat format);

}  // namespace rezaz
