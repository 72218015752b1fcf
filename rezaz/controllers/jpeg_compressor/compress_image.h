#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// One run of libjpeg over the planes of an image as they are: YCBCR_420_888 with interleaved chroma, YV12, Y8 or R_8.
// `exif_data`, unless empty, becomes the APP1 segment. Gives the number of bytes written to `jpeg_buffer`.
StatusOr<size_t> CompressImage(const Image& image, int32_t quality, std::span<const uint8_t> exif_data,
                               std::span<uint8_t> jpeg_buffer, bool embed_icc_profile);

}  // namespace rezaz
