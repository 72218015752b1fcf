// The two camera modules of the tablet, as far as both their characteristics and their drivers need them.

#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/image/color_filter_arrangement.h"

namespace rezaz::vistelpro {

inline constexpr ModuleSpec kRearModule = {.position = CameraPosition::kRear};
inline constexpr ModuleSpec kFrontModule = {.position = CameraPosition::kFront};

// Codes for RotationToDegrees.
inline constexpr int32_t kRearOrientation = 1;
inline constexpr int32_t kFrontOrientation = 3;

// Both modules are of the same kind.
inline constexpr ColorFilterArrangement kColorFilterArrangement = ColorFilterArrangement::kBggr;
inline constexpr LensDescription kLens = {
    .focal_length = 2.51,
    .aperture = 2.0,
    .near_focus_distance = 0.4,
    .far_focus_distance = 1.5,
    .fixed_focus = true,
};

}  // namespace rezaz::vistelpro
