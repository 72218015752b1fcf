// Sizes, points and rectangles in pixels, and crops as fractions of a frame.
//
// Whose pixels they are, a member's name or comment says in these words:
//   active array      all that the sensor sees, neither cropped nor binned; requests and results speak of it
//   sensor's output   what the sensor sends of that in its mode, cropped and binned; statistics are measured in it
//   image             one picture; the crop in its sideband is what it shows of the active array
#pragma once

#include <cstdint>
#include <ostream>
#include <string>
#include <utility>

#include "rezaz/api/strings/printable.h"

namespace rezaz {

template <typename T>
struct GenericSize {
  T width{};
  T height{};

  constexpr T area() const { return width * height; }

  friend bool operator==(const GenericSize&, const GenericSize&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const GenericSize& size) {
    return H::combine(std::move(state), size.width, size.height);
  }
};

template <typename T>
struct GenericPoint {
  T x{};
  T y{};

  friend bool operator==(const GenericPoint&, const GenericPoint&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const GenericPoint& point) {
    return H::combine(std::move(state), point.x, point.y);
  }
};

// Right and bottom are exclusive. Corners are kept as given, so a rectangle may be empty or inverted.
template <typename T>
class GenericRect {
 public:
  constexpr GenericRect() = default;
  constexpr GenericRect(T left, T top, T right, T bottom) : left_(left), top_(top), right_(right), bottom_(bottom) {}

  constexpr T left() const { return left_; }
  constexpr T top() const { return top_; }
  constexpr T right() const { return right_; }
  constexpr T bottom() const { return bottom_; }
  constexpr T width() const { return right_ - left_; }
  constexpr T height() const { return bottom_ - top_; }

  friend bool operator==(const GenericRect&, const GenericRect&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const GenericRect& rect) {
    return H::combine(std::move(state), rect.left_, rect.top_, rect.right_, rect.bottom_);
  }

 private:
  T left_{};
  T top_{};
  T right_{};
  T bottom_{};
};

using Size = GenericSize<int32_t>;
using SizeF = GenericSize<float>;
using Point = GenericPoint<int32_t>;
using PointF = GenericPoint<float>;
using Rect = GenericRect<int32_t>;
using RectF = GenericRect<float>;

template <typename T>
std::ostream& operator<<(std::ostream& os, const GenericSize<T>& size) {
  return os << "{width: " << size.width << ", height: " << size.height << "}";
}

template <typename T>
std::ostream& operator<<(std::ostream& os, const GenericPoint<T>& point) {
  return os << "{x: " << point.x << ", y: " << point.y << "}";
}

template <typename T>
std::ostream& operator<<(std::ostream& os, const GenericRect<T>& rect) {
  return os << "{left: " << rect.left() << ", top: " << rect.top() << ", right: " << rect.right()
            << ", bottom: " << rect.bottom() << "}";
}

// A rectangle inside an image.
class RegionOfInterest {
 public:
  RegionOfInterest() = default;
  // Fatal when the rectangle reaches outside the image.
  RegionOfInterest(Size image_size, Rect crop_rect);

  const Size& image_size() const { return image_size_; }
  const Rect& crop_rect() const { return crop_rect_; }

  friend bool operator==(const RegionOfInterest&, const RegionOfInterest&) = default;

 private:
  Size image_size_;
  Rect crop_rect_;
};

std::ostream& operator<<(std::ostream& os, const RegionOfInterest& region);

// A crop in fractions of a reference frame; by default the whole frame.
class NormalizedCrop : public Printable {
 public:
  NormalizedCrop() = default;
  NormalizedCrop(float x, float y, float width, float height) : x_(x), y_(y), width_(width), height_(height) {}

  float x() const { return x_; }
  float y() const { return y_; }
  float width() const { return width_; }
  float height() const { return height_; }

  // The same region in fractions of `rhs`, another crop of the same frame. Fatal when `rhs` has no width or height.
  NormalizedCrop RelativeTo(const NormalizedCrop& rhs) const;

  // In pixels of a frame of that size, with ordered corners and not rounded.
  RectF ToRectF(Size size) const;

  std::string DebugStr() const override;

  friend bool operator==(const NormalizedCrop& a, const NormalizedCrop& b) {
    return a.x_ == b.x_ && a.y_ == b.y_ && a.width_ == b.width_ && a.height_ == b.height_;
  }

 private:
  float x_ = 0;
  float y_ = 0;
  float width_ = 1;
  float height_ = 1;
};

}  // namespace rezaz
