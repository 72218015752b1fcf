// The images that the tone-mapping node of the capture-pipeline library takes. It reads them as they lie in memory, so
// they must have exactly the layout that it expects.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

inline constexpr Size kToneMappingImageSize = {256, 192};

// Planar RGB with 16 bits a sample.
Status ValidateScaledImage(const Image* image);
// 8 bits a pixel and any size, without gaps between its rows.
Status ValidateSegmentationMask(const Image* image);

}  // namespace rezaz
