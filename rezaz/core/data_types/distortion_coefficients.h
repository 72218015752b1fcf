#pragma once

#include <array>

#include "rezaz/api/calibration_data/calibration_data.h"

namespace rezaz {

// The lens model in the order in which it leaves the camera layer: three radial terms, three of their denominator, two
// tangential ones, and four of thin prisms.
inline std::array<float, 12> GetDistortionCoefficients(const LensDistortionCalibration& record) {
  const auto& radial = record.radial_distortion;
  const auto& denominator = record.radial_den_distortion;
  const auto& tangential = record.tangential_distortion;
  return {radial[0],     radial[1],     radial[2],         denominator[0],    denominator[1],    denominator[2],
          tangential[0], tangential[1], record.prism_x[0], record.prism_x[1], record.prism_y[0], record.prism_y[1]};
}

}  // namespace rezaz
