/*
 * Multiplies and inverts 3 x 3 matrices by viewing the arrays as Eigen matrices, without copying
 * the inputs of a product. The row-major type matches the arrays' order; Eigen's default, by
 * columns, would transpose them.
 */
#include "rezaz_iq/z3_shared/ruz/translators/color_matrix.h"

#include <cmath>
#include <span>

#include <Eigen/Core>
#include <Eigen/LU>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using Matrix = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;

ColorMatrixArray ToArray(const Matrix& matrix) {
  ColorMatrixArray values;
  Matrix::Map(values.data()) = matrix;
  return values;
}

}  // namespace

ColorMatrixArray MultiplyColorMatrices(std::span<const float, 9> left, std::span<const float, 9> right) {
  return ToArray(Matrix::Map(left.data()) * Matrix::Map(right.data()));
}

std::optional<ColorMatrixArray> InvertColorMatrix(const ColorMatrixArray& values) {
  constexpr float kSmallestDeterminant = 1e-5f;
  const Matrix matrix = Matrix::Map(values.data());
  const float determinant = matrix.determinant();
  // A determinant that is NaN fails this comparison too, so it yields nothing instead of a matrix
  // of NaNs.
  if (std::abs(determinant) > kSmallestDeterminant) return ToArray(matrix.inverse());
  LOG(VERBOSE) << "CCM gains: " << StrJoin(values, " ");
  LOG(VERBOSE) << "Determinant of color correction matrix: " << determinant;
  return std::nullopt;
}

}  // namespace rezaz
