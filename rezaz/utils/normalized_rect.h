// The one rule by which crops in fractions become whole pixels.
#pragma once

#include "rezaz/api/math/geometry.h"

namespace rezaz {

struct NormalizedRect {
  // Corner and size are rounded to nearest, but the size down where it would otherwise reach beyond the image.
  static Rect ToPixelRect(const NormalizedCrop& crop, Size image_size);
};

}  // namespace rezaz
