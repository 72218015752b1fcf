// The colour state of a frame, as translators take it.
#pragma once

#include <array>

namespace rezaz {

using WhiteBalanceGainArray = std::array<float, 4>;  // R, Gr, Gb, B; 1 changes nothing
using ColorMatrixArray = std::array<float, 9>;       // 3 x 3, row by row

}  // namespace rezaz
