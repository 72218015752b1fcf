// The one rule by which crops in fractions become whole pixels, and that by which a cropped picture is cropped again.
#pragma once

#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct NormalizedRect {
  // Corner and size are rounded to nearest, but the size down where it would otherwise reach beyond the image.
  static Rect ToPixelRect(const NormalizedCrop& crop, Size image_size);
};

NormalizedCrop ToFractions(const Rect& rect, Size image_size);

// What `part` of a picture shows of the frame of which the whole picture shows `shown`. NormalizedCrop::RelativeTo() is
// the way back.
NormalizedCrop CropAgain(const NormalizedCrop& shown, const NormalizedCrop& part);

}  // namespace rezaz
