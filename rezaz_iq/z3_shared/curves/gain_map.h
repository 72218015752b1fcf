// Gains that lie evenly over an image, the outer ones on its edges.
#pragma once

#include <Eigen/Core>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

using GainMap = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

// A region of the image of that size.
struct GainMapRoi {
  float width = 0;
  float height = 0;
  float left = 0;
  float top = 0;
  float right = 0;
  float bottom = 0;
};

// `output` spans the region, interpolated bilinearly and extrapolated beyond the image. InvalidArgument for a map of
// less than two by two or a region of less than one by one; `output` stays as it is then.
Status ResampleGainMap(const GainMapRoi& roi, Size output_size, const GainMap& input, GainMap* output);

}  // namespace rezaz
