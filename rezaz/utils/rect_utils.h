// Small steps that the geometry of crops and regions repeats.
#pragma once

#include <algorithm>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// The rectangle between two opposite corners, whichever they are.
template <typename T>
constexpr GenericRect<T> OrderedRect(T x0, T y0, T x1, T y1) {
  return {std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1)};
}

inline RectF ToOrderedRectF(const Rect& rect) {
  return OrderedRect<float>(rect.left(), rect.top(), rect.right(), rect.bottom());
}

inline SizeF ToSizeF(Size size) { return {static_cast<float>(size.width), static_cast<float>(size.height)}; }

// What is left of a crop inside its frame; no width or height when it lies outside.
inline NormalizedCrop ClampToFrame(const NormalizedCrop& crop) {
  const auto clamp = [](float fraction) { return std::clamp(fraction, 0.0f, 1.0f); };
  const float left = clamp(crop.x());
  const float top = clamp(crop.y());
  return {left, top, clamp(crop.x() + crop.width()) - left, clamp(crop.y() + crop.height()) - top};
}

}  // namespace rezaz
