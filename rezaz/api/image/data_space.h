// How the content of a buffer is to be read: as colours of a colour space, or as something else.
#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "rezaz/api/algo/data_types/stream_types.h"

namespace rezaz_api {

enum class CustomDataSpace : uint32_t {
  kUnknown = 0,
  kArbitrary = 1,
  kDepth = 2,
  kSensor = 3,
  kDynamicDepth = 4,
  kJpegAppSegments = 5,
  kHeif = 6,
  kJpegR = 7,
};

// The enumerator without its "k", or the number of a value outside the enumeration.
std::string ToString(CustomDataSpace data_space);

}  // namespace rezaz_api

namespace rezaz {

using DataSpace = std::variant<rezaz_api::ColorSpace, rezaz_api::CustomDataSpace>;

}  // namespace rezaz
