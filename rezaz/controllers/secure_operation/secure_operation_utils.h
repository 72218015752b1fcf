// How many buffers the streams of a protected session may have.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"

namespace rezaz {

// What the protected memory leaves for a preview stream beside the compositor's buffers; at least 1.
int32_t GetSecureOperationMaxBuffers(const GenericSize<int>& size, HalPixelFormat format);
int32_t GetFaceAuthMaxInflightBuffers();

// Left, top, width and height of what is left after cutting the margins off every side.
std::array<int32_t, 4> CropRegionFromMargins(const GenericSize<int>& size, const GenericSize<int>& margins);

}  // namespace rezaz
