#include "rezaz/api/image/color_filter_arrangement.h"

#include <iterator>

#include "rezaz/api/util/enum.h"

namespace rezaz {

std::string ColorFilterArrangementToString(ColorFilterArrangement arrangement) {
  static constexpr const char* kNames[] = {"BGGR", "GBRG", "GRBG", "RGGB", "RGB", "MONO", "NIR"};
  const uint32_t value = EnumToValue(arrangement);
  return value < std::size(kNames) ? kNames[value] : std::to_string(value);
}

}  // namespace rezaz
