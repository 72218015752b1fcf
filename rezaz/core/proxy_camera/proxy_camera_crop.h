// Digital zoom for a remote camera, whose pictures are cropped on this side.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// What shows an eighth of the array in width and height.
inline constexpr float kMaxProxyZoom = 8;

// The request's crop region, as a part of the array in whose pixels it counts. A smaller one than that of the greatest
// zoom is enlarged about its centre, and may then leave the array; without one it is the whole array.
NormalizedCrop ComputeProxyNormalizedCrop(const CameraMetadata& request, Size active_array_size);

}  // namespace rezaz
