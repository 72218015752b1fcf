// How far a frame has moved against the one before, and the geometry in which that was measured. The pre-processor's
// driver fills it and signals its fence; the motion refinement passes on a changed copy; temporal alignment reads it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

struct MotionVectorField {
  Size size;                    // cells
  std::vector<PointF> vectors;  // row by row
};

struct TnrAlignStats : FencedObject {
  Point GetGlobalMotionVector() const { return {gmv_x, gmv_y}; }
  std::optional<Point> GetRefinedGlobalMotionVector() const {
    return gmv_refined ? std::optional(GetGlobalMotionVector()) : std::nullopt;
  }
  Fence* GetFence() const override { return fence.get(); }

  // Valid once the fence is done.
  int8_t gmv_x = 0;
  int8_t gmv_y = 0;

  // Valid once the driver has taken the frame.
  Size gp_input_resolution;  // of the Bayer image
  Rect pre_scaler_crop;      // in the Bayer image
  Size pre_scaler_output_size;
  uint32_t gaussian_pyramid_level = 5;  // at which the vector is measured

  // Of the refinement.
  bool gmv_refined = false;
  float gmv_strength = 0;
  std::optional<MotionVectorField> motion_vector_field;
  std::optional<std::array<double, 9>> projection_matrix;  // row by row; with the field

  std::shared_ptr<Fence> fence = std::make_shared<SoftwareFence>();  // copies share it
};

}  // namespace rezaz
