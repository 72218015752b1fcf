// The colours of the top left 2 x 2 pixels of a raw image.
#pragma once

#include <cstdint>
#include <string>

namespace rezaz {

// The platform numbers the Bayer orders the other way round: convert, never cast.
enum class ColorFilterArrangement : uint32_t {
  kBggr = 0,
  kGbrg = 1,
  kGrbg = 2,
  kRggb = 3,
  kRgb = 4,
  kMono = 5,
  kNir = 6
};

// "BGGR", or the number of a value outside the enumeration.
std::string ColorFilterArrangementToString(ColorFilterArrangement arrangement);

}  // namespace rezaz
