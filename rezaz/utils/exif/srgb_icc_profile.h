#pragma once

#include <cstdint>
#include <span>

namespace rezaz {

// A compact ICC version 4 display profile of sRGB, for the JPEG compressors to embed. Lives as long as the process.
std::span<const uint8_t> GetSrgbIccProfile();

}  // namespace rezaz
