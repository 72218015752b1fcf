#pragma once

#include <cstdint>
#include <span>

#include "rezaz/api/memory/image.h"

namespace rezaz {

// A compact ICC version 4 display profile for the JPEG compressors to embed: Display P3 for an image whose data space
// has these primaries, otherwise sRGB. Lives as long as the process.
std::span<const uint8_t> GetIccProfile(const Image& image);

}  // namespace rezaz
