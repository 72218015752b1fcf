// The last bytes of a BLOB buffer, from which the framework learns how long the JPEG at its start is.
#pragma once

#include <cstdint>

namespace rezaz {

struct JpegTrailer {
  uint16_t id = 0x00FF;
  uint16_t padding = 0;
  uint32_t jpeg_size = 0;
};
static_assert(sizeof(JpegTrailer) == 8);

}  // namespace rezaz
