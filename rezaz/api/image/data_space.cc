#include "rezaz/api/image/data_space.h"

#include "rezaz/api/strings/enum_names.h"

namespace rezaz_api {

std::string ToString(CustomDataSpace data_space) {
  return rezaz::NameOrNumber(
      data_space, {"Unknown", "Arbitrary", "Depth", "Sensor", "DynamicDepth", "JpegAppSegments", "Heif", "JpegR"});
}

}  // namespace rezaz_api
