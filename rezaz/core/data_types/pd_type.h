// The kinds of phase-detection image that a sensor may send beside its Bayer image.
#pragma once

#include <cstdint>

namespace rezaz {

enum class PdType : uint32_t { kDual = 0, kVertical = 1, kSparse = 2 };

}  // namespace rezaz
