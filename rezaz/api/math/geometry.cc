#include "rezaz/api/math/geometry.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

RegionOfInterest::RegionOfInterest(Size image_size, Rect crop_rect) : image_size_(image_size), crop_rect_(crop_rect) {
  CHECK_GE(crop_rect.left(), 0);
  CHECK_GE(crop_rect.top(), 0);
  CHECK_LE(crop_rect.right(), image_size.width);
  CHECK_LE(crop_rect.bottom(), image_size.height);
}

std::ostream& operator<<(std::ostream& os, const RegionOfInterest& region) {
  const Rect& rect = region.crop_rect();
  return os << "{image_width: " << region.image_size().width << ", image_height: " << region.image_size().height
            << ", left: " << rect.left() << ", top: " << rect.top() << ", right: " << rect.right()
            << ", bottom: " << rect.bottom() << "}";
}

NormalizedCrop NormalizedCrop::RelativeTo(const NormalizedCrop& rhs) const {
  CHECK_NE(rhs.width_, 0) << "Div by 0! A crop with 0-width cannot be cropped to a non-0-width crop";
  CHECK_NE(rhs.height_, 0) << "Div by 0! A crop with 0-height cannot be cropped to a non-0-height crop";
  return {(x_ - rhs.x_) / rhs.width_, (y_ - rhs.y_) / rhs.height_, width_ / rhs.width_, height_ / rhs.height_};
}

RectF NormalizedCrop::ToRectF(Size size) const {
  const float x0 = x_ * size.width;
  const float x1 = (x_ + width_) * size.width;
  const float y0 = y_ * size.height;
  const float y1 = (y_ + height_) * size.height;
  return {std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1)};
}

std::string NormalizedCrop::DebugStr() const {
  return BuildRezazDebugStr(
      "NormalizedCrop", {{"x", StrCat(x_)}, {"y", StrCat(y_)}, {"width", StrCat(width_)}, {"height", StrCat(height_)}});
}

}  // namespace rezaz
