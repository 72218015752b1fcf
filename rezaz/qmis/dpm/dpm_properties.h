// The debug property that the clock controllers of both chips read.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kForceDpmFrontendClockWar{
    "vendor.camera.debug.force_dpm_frontend_clock_war", true,
    "rounds the clock of several sensors down to a near operating level"};

}  // namespace rezaz
