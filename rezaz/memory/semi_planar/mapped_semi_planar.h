// The two planes of an 8-bit YUV 4:2:0 image with interleaved chroma, mapped while this lives.
#pragma once

#include <memory>

#include "rezaz/api/image/semi_planar_scaler.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

bool IsSemiPlanar(const ImageFormat& format);

struct MappedSemiPlanar : SemiPlanarView {
  // InvalidArgument for any other format.
  static StatusOr<MappedSemiPlanar> Make(const Image& image, BufferAccessMode mode);

  std::unique_ptr<Image::MappedImage> mapping;
};

}  // namespace rezaz
