// The arithmetic of 3 x 3 colour matrices that translators need.
#pragma once

#include <optional>
#include <span>

#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace rezaz {

inline constexpr ColorMatrixArray kIdentityColorMatrix = {1, 0, 0, 0, 1, 0, 0, 0, 1};

ColorMatrixArray MultiplyColorMatrices(std::span<const float, 9> left, std::span<const float, 9> right);

// Nothing for a matrix whose determinant is about 0, such as an application's for black-and-white pictures.
std::optional<ColorMatrixArray> InvertColorMatrix(const ColorMatrixArray& values);

}  // namespace rezaz
