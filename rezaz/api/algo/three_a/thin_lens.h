#pragma once

#include <optional>

namespace rezaz {

struct CameraCharacteristics;

inline constexpr float kClosestLensPosition = 0;
inline constexpr float kInfinityLensPosition = 1;

// Converts between focus distances and normalised lens positions, which are linear in the lens's travel.
struct ThinLens {
  float focal_length_mm = 4;
  float min_focus_distance_m = 0.05F;

  // None for a camera that cannot focus, and the default where it does not describe its lens.
  static std::optional<ThinLens> Of(const CameraCharacteristics* camera);

  // The conversions need a valid lens.
  bool IsValid() const;
  float PositionOf(float focus_distance_diopters) const;
  float FocusDistanceOf(float position) const;
};

}  // namespace rezaz
