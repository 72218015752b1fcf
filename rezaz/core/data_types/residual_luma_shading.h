#pragma once

#include <vector>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

// What is left of the lens's falloff once optical stabilisation has moved it, for local tone mapping to even out.
struct ResidualLumaShading {
  Size size;                 // at least 2 x 2
  std::vector<float> gains;  // row by row, over the whole thumbnail
};

}  // namespace rezaz
