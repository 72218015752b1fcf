// The tone-map settings of a request, which the scaler node reads and repeats in the metadata of its outputs.

#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct TonemapMetadata {
  // InvalidArgument for a missing mode or curve and for a mode that is not supported.
  static StatusOr<TonemapMetadata> FromRequest(const CameraMetadata& request);

  void WriteTo(CameraMetadata* metadata) const;

  int32_t mode = 0;  // of android.tonemap.mode: contrast curve, fast or high quality

  // Points of input and output; empty unless the mode is contrast curve.
  std::vector<PointF> curve_red;
  std::vector<PointF> curve_green;
  std::vector<PointF> curve_blue;
};

}  // namespace rezaz
