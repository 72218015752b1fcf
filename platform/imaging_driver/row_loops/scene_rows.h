// The scene's work on single rows.
#pragma once

#include <cstdint>

namespace imaging_driver {

void ExposeRun(const uint16_t* reflectances, const float* signal_per_reflectance, float gains, const float* noise,
               int count, uint16_t* pixels);

}  // namespace imaging_driver
