#include "rezaz/api/image/data_space.h"

#include <iterator>

#include "rezaz/api/util/enum.h"

namespace rezaz_api {

std::string ToString(CustomDataSpace data_space) {
  static constexpr const char* kNames[] = {"Unknown",      "Arbitrary",       "Depth", "Sensor",
                                           "DynamicDepth", "JpegAppSegments", "Heif",  "JpegR"};
  const uint32_t value = rezaz::EnumToValue(data_space);
  return value < std::size(kNames) ? kNames[value] : std::to_string(value);
}

}  // namespace rezaz_api
