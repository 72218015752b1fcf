/*
 * Moves a colour correction transform from one set of RGB primaries to another, and lists the
 * metadata tags of an auto-exposure result. The conversion goes through CIE XYZ: each space yields
 * an RGB to XYZ matrix, and the source matrix followed by the inverse of the target one is applied
 * to both the transform and its offsets.
 */
#include "rezaz/api/algo/data_types/three_a_types.h"

#include <Eigen/Core>
#include <Eigen/LU>

#include "rezaz/api/status/status_builder.h"

namespace rezaz_api {
namespace {

using RowMajorMatrix = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;

// CIE chromaticities of red, green and blue.
struct Primaries {
  std::array<double, 3> x;
  std::array<double, 3> y;
};

constexpr Primaries kSrgb = {{0.64, 0.30, 0.15}, {0.33, 0.60, 0.06}};
constexpr Primaries kDisplayP3 = {{0.68, 0.265, 0.15}, {0.32, 0.69, 0.06}};
constexpr Primaries kBt2020 = {{0.708, 0.17, 0.131}, {0.292, 0.797, 0.046}};
// Indexed by color_space, so the order is fixed by those numbers; 0, unspecified, shares the sRGB
// entry.
constexpr Primaries kPrimariesByColorSpace[] = {kSrgb, kSrgb, kDisplayP3, kBt2020};
constexpr double kD65X = 0.3127;
constexpr double kD65Y = 0.3290;

// Scaled to a luminance of 1: D65 gives about (0.950, 1, 1.089).
Eigen::Vector3d Xyz(double x, double y) { return {x / y, 1, (1 - x - y) / y}; }

Eigen::Matrix3d RgbToXyz(const Primaries& primaries) {
  Eigen::Matrix3d unscaled;
  for (int i = 0; i < 3; ++i) unscaled.col(i) = Xyz(primaries.x[i], primaries.y[i]);
  // Solves for how much of each primary adds up to white, so that RGB (1, 1, 1) lands on D65. As
  // all spaces here share that white, neutral colours stay neutral.
  const Eigen::Vector3d share_of_white = unscaled.inverse() * Xyz(kD65X, kD65Y);
  return unscaled * share_of_white.asDiagonal();
}

}  // namespace

rezaz::StatusOr<ColorCorrectionTransformParams> ConvertColorSpaceType(const ColorCorrectionTransformParams& params,
                                                                      uint32_t color_space) {
  // Both numbers become table indices below, so both are checked first; 4 is rejected.
  for (uint32_t type : {params.color_space, color_space}) {
    if (type >= std::size(kPrimariesByColorSpace)) {
      return rezaz::InvalidArgumentErrorBuilder() << "Unsupported color space type: " << type;
    }
  }
  ColorCorrectionTransformParams converted = params;
  converted.color_space = color_space;
  const Primaries& from = kPrimariesByColorSpace[params.color_space];
  const Primaries& to = kPrimariesByColorSpace[color_space];
  // Equal primaries, such as 0 to 1, change only the label and leave the numbers free of rounding.
  if (from.x == to.x && from.y == to.y) return converted;

  // Read from right to left. Computed in double and narrowed to float only at the end.
  const RowMajorMatrix conversion = (RgbToXyz(to).inverse() * RgbToXyz(from)).cast<float>();
  RowMajorMatrix::Map(converted.matrix.data()) = conversion * RowMajorMatrix::Map(params.matrix.data());
  // The offsets are in output RGB as well, so they need the same conversion as the matrix.
  Eigen::Vector3f::Map(converted.offsets.data()) = conversion * Eigen::Vector3f::Map(params.offsets.data());
  return converted;
}

}  // namespace rezaz_api

namespace rezaz {

absl::flat_hash_set<uint32_t> AeFrameData::GetMetadataTags() const {
  if (metadata == nullptr) return {};
  return GetTagsFromMetadata(*metadata);
}

}  // namespace rezaz
