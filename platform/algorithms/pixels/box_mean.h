// The simplest blur.
#pragma once

#include <cstdint>

namespace platform {

// Replaces each sample by the rounded mean of the square of 2 * radius + 1 samples around it; edges are continued.
void BoxMean(uint8_t* plane, int width, int height, int stride, int radius);

}  // namespace platform
