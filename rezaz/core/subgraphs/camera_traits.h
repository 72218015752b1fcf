// The small questions about cameras and sizes in which the rules of the graph builders are phrased.
#pragma once

#include <algorithm>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {

inline bool IsRear(const CameraId& camera) { return camera.GetModuleSpec().position == CameraPosition::kRear; }
inline bool HasLens(const CameraId& camera, LensType lens) { return camera.GetModuleSpec().lens_type == lens; }
inline bool IsRear(const CameraId& camera, LensType lens) { return IsRear(camera) && HasLens(camera, lens); }

inline bool IsFront(const CameraId& camera) {
  const CameraPosition position = camera.GetModuleSpec().position;
  return position != CameraPosition::kRear && position != CameraPosition::kRemote;
}

inline constexpr Size k720p = {1280, 720};
inline constexpr Size k1080p = {1920, 1080};
inline constexpr Size k4k = {3840, 2160};

inline float AspectRatioOf(Size size) { return static_cast<float>(size.width) / static_cast<float>(size.height); }
inline bool IsAbout4By3(Size size) { return std::abs(AspectRatioOf(size) - 4.0 / 3) < 0.1; }
inline bool FitsInto(Size size, Size limit) { return size.width <= limit.width && size.height <= limit.height; }
inline bool Exceeds(Size size, Size other) { return size.width > other.width && size.height > other.height; }
inline Size Enclosing(Size a, Size b) { return {std::max(a.width, b.width), std::max(a.height, b.height)}; }

}  // namespace rezaz
