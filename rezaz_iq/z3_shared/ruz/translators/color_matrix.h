// The arithmetic of 3 x 3 colour matrices that translators need.
#pragma once

#include <optional>
#include <span>

#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace rezaz {

ColorMatrixArray MultiplyColorMatrices(std::span<const float, 9> left, std::span<const float, 9> right);

// Nothing for a matrix whose determinant is about 0.
std::optional<ColorMatrixArray> InvertColorMatrix(const ColorMatrixArray& values);

}  // namespace rezaz
