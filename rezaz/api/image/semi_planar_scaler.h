// Scales 8-bit YUV 4:2:0 images with interleaved chroma on the CPU.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// Mapped memory. The chroma plane has half as many pairs and rows as the luma plane, rounded down.
struct SemiPlanarView {
  Size size;
  uint8_t* luma = nullptr;
  uint8_t* chroma = nullptr;
  int32_t luma_stride = 0;  // bytes
  int32_t chroma_stride = 0;
  bool cr_first = false;
};

// Fills `destination` with the largest middle part of `source` that has its shape. The two must not overlap; their
// chroma orders may differ. Does nothing when either is smaller than 2 x 2.
void ScaleSemiPlanar(const SemiPlanarView& source, const SemiPlanarView& destination);

}  // namespace rezaz
