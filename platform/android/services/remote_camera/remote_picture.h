// What the remote camera sees: quadrants of red and green over blue and white, which show whether a picture was
// mirrored or turned, and across their middle the number of the frame.
#pragma once

#include <cstdint>

#include "platform/android/hardware_buffer.h"

namespace platform {

// The number stands in the band as kCounterBits blocks, the highest bit first; white is 1.
inline constexpr int kCounterBits = 16;
inline constexpr double kCounterTop = 7.0 / 15;  // fractions of the height
inline constexpr double kCounterBottom = 8.0 / 15;

// Fills a buffer of 8-bit YUV 4:2:0. With a face it shows only that, on grey, and no number.
void DrawRemotePicture(AHardwareBuffer* buffer, uint32_t frame_number, bool with_face);

}  // namespace platform
