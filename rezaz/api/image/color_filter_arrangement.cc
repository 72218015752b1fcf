#include "rezaz/api/image/color_filter_arrangement.h"

#include "rezaz/api/strings/enum_names.h"

namespace rezaz {

std::string ColorFilterArrangementToString(ColorFilterArrangement arrangement) {
  return NameOrNumber(arrangement, {"BGGR", "GBRG", "GRBG", "RGGB", "RGB", "MONO", "NIR"});
}

}  // namespace rezaz
