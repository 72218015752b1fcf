#pragma once

namespace rezaz {

inline constexpr float kClosestLensPosition = 0;
inline constexpr float kInfinityLensPosition = 1;

// Converts between focus distances and normalised lens positions, which are linear in the lens's travel.
struct ThinLens {
  float focal_length_mm = 4;
  float min_focus_distance_m = 0.05F;

  // The conversions need a valid lens.
  bool IsValid() const;
  float PositionOf(float focus_distance_diopters) const;
  float FocusDistanceOf(float position) const;
};

}  // namespace rezaz
