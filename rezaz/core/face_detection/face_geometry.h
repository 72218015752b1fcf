// Brings what was found in a scaled image into the coordinates in which it is published.
#pragma once

#include <optional>

#include "rezaz/core/data_types/face_detect_data_impl.h"

namespace rezaz {

// The part of the active array that an output of that aspect ratio shows at zoom 1; all of it without one.
RectF GetOutputRegion(Size active_array, std::optional<Size> aspect_ratio);

// From pixels of an image that shows `crop` of the active array to those of the array. The boxes become squares. All
// but heads are cut to `region`, or left out where they lie beyond it.
FaceDetections MapToActiveArray(FaceDetections found, Size image, const NormalizedCrop& crop, Size active_array,
                                const RectF& region);

}  // namespace rezaz
