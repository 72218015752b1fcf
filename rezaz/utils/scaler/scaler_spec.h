// What a scaler, one of its stages or a chain of scalers can do. Drivers publish these; graph builders merge them.
#pragma once

#include <cstdint>
#include <ostream>

#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

// Both are powers of two.
struct PixelAlignment {
  int32_t crop_start = 1;  // of a crop's left and top edge
  int32_t size = 1;        // of widths and heights

  friend bool operator==(const PixelAlignment&, const PixelAlignment&) = default;
};

inline std::ostream& operator<<(std::ostream& os, const PixelAlignment& alignment) {
  return os << "{crop_start = " << alignment.crop_start << ", size = " << alignment.size << "}";
}

struct ScalerSpec {
  rezaz_api::Range<float> supported_scale_ratio{1.0f, 1.0f};  // output size / size of the input's crop
  PixelAlignment alignment;
  uint32_t output_count = 1;
};

}  // namespace rezaz
