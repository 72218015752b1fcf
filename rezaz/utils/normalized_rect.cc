/*
 * Converts crops between fractions of an image and whole pixels, each axis on its own, and
 * combines nested crops.
 */
#include "rezaz/utils/normalized_rect.h"

#include <cmath>
#include <utility>

#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

std::pair<int32_t, int32_t> ToPixelEdges(float start, float extent, float image_extent) {
  const double first = std::round(start * image_extent);
  double pixels = std::round(extent * image_extent);
  // Two roundings up can pass the edge: in 10 pixels, a start of 0.25 and an extent of 0.75 give 3
  // + 8 = 11, so the extent becomes 7 and the edges 3 and 10.
  if (first + pixels > image_extent) pixels = std::floor(extent * image_extent);
  return {SaturatingCast<int32_t>(first), SaturatingCast<int32_t>(first + pixels)};
}

}  // namespace

Rect NormalizedRect::ToPixelRect(const NormalizedCrop& crop, Size image_size) {
  const auto [left, right] = ToPixelEdges(crop.x(), crop.width(), image_size.width);
  const auto [top, bottom] = ToPixelEdges(crop.y(), crop.height(), image_size.height);
  return OrderedRect(left, top, right, bottom);
}

NormalizedCrop ToFractions(const Rect& rect, Size image_size) {
  const SizeF size(image_size.width, image_size.height);
  return {rect.left() / size.width, rect.top() / size.height, rect.width() / size.width, rect.height() / size.height};
}

NormalizedCrop CropAgain(const NormalizedCrop& shown, const NormalizedCrop& part) {
  // If the picture shows the frame from 0.5 with width 0.5, a part with the same numbers begins at
  // 0.5 + 0.5 * 0.5 = 0.75 and is 0.25 wide.
  return {shown.x() + shown.width() * part.x(), shown.y() + shown.height() * part.y(), shown.width() * part.width(),
          shown.height() * part.height()};
}

}  // namespace rezaz
