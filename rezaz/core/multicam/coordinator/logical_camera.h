// What is fixed about a logical camera for the life of its graph, and shared by the parts of the coordinator.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/controllers/multicam/geometry/camera_model.h"
#include "rezaz/controllers/multicam/geometry/roi_transformer.h"

namespace rezaz {

// For steps that must all be taken, also after one has failed.
inline void KeepFirstError(Status& first, Status next) {
  if (first.ok()) first = std::move(next);
}

struct LogicalCamera {
  // Requests and results of the logical camera count in this one's pixels.
  const CameraId& default_camera() const { return physical_cameras.front(); }

  const CameraModel& ModelOf(const CameraId& camera) const { return models->at(camera); }

  RoiTransformer Transformer(const CameraId& from, const CameraId& to) const {
    return {roi_transformation_type, ModelOf(from), ModelOf(to)};
  }

  // The application may ask for focus, and this camera has none.
  bool LacksAutofocus(const CameraId& camera) const {
    return ModelOf(default_camera()).af_supported && !ModelOf(camera).af_supported;
  }

  CameraId id;
  std::vector<CameraId> physical_cameras;  // not empty
  std::shared_ptr<const CameraModelMap> models;
  RoiTransformationType roi_transformation_type = RoiTransformationType::kFov;
  uint32_t partial_result_count = 1;
  bool enable_zoom_ratio_recalculation = false;  // results take their zoom ratio from their crop
  bool enable_debug_logging = false;
};

}  // namespace rezaz
