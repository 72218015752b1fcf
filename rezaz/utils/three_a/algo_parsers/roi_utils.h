// Moves regions of interest into the coordinates of a crop or of the sensor's output. Results have ordered corners.
#pragma once

#include <optional>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// The part of `rect` inside `bounds`. Nothing when they only touch.
std::optional<RectF> ClipRect(const RectF& rect, const RectF& bounds);

// The same, measured from the corner of `reference`.
std::optional<RectF> IntersectRects(const RectF& rect, const RectF& reference);

// From active-array pixels to sensor-output pixels, without clipping. A binning factor below 1 counts as 1.
RectF ScaleRectToSensorOutput(const RectF& rect, Point binning, Point origin);

}  // namespace rezaz
