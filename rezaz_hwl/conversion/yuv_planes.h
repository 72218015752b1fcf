// Copies 8-bit 4:2:0 images between locked graphics buffers, for the snapshot path.
#pragma once

#include <cstdint>

#include "platform/android/graphics.h"

namespace rezaz {

// The two may differ in their strides, in the order of their chroma and in whether it is interleaved.
void CopyYuvPlanes(const android_ycbcr& source, const android_ycbcr& destination, uint32_t width, uint32_t height);

}  // namespace rezaz
