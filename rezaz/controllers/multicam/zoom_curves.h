// Whether logical cameras run announced zooms: asked by the session that runs them and by the product that offers them.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kZoomCurves{"vendor.camera.debug.enable_hal_zoom_curve_fulfillment", false,
                                            "the camera runs an announced zoom by itself"};

}  // namespace rezaz
