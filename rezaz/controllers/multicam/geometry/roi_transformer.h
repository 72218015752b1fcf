// Carries rectangles and points from one camera's active array to another's. Whatever the input, nothing overflows.
//
//   const Rect in_tele = RoiTransformer(RoiTransformationType::kFov, wide, tele).Clamped().TransformRect(crop);
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/controllers/multicam/geometry/camera_model.h"

namespace rezaz {

enum class RoiTransformationType : uint32_t {
  kFov = 0,             // to the same part of the scene
  kProportional = 1,    // to the same part of the array
  kAdjustedRegion = 2,  // the same, between arrays of different shapes
};

class RoiTransformer {
 public:
  // The models are of one map.
  RoiTransformer(RoiTransformationType type, const CameraModel& source, const CameraModel& destination);

  RoiTransformer Clamped() const;              // results stay inside the destination
  RoiTransformer Shifted(Point offset) const;  // by pixels of the source

  Rect TransformRect(const Rect& rect) const;  // corners come out ordered
  RectF TransformRectF(const RectF& rect) const;
  Point TransformPoint(Point point) const;
  PointF TransformPointF(PointF point) const;

 private:
  struct Axis {
    float scale = 1;
    float origin = 0;  // in the source
    float offset = 0;  // in the destination
    int32_t low = 0, high = 0;
    float shift = 0;
  };

  float Map(const Axis& axis, float value) const;
  int32_t MapToPixel(const Axis& axis, int32_t value, int32_t high) const;

  Axis x_, y_;
  bool rounds_;  // or truncates
  bool clamps_ = false;
};

bool IsAspectCloserTo4x3(Size size);  // than to 16:9

}  // namespace rezaz
