/*
 * Collects how one camera's picture maps to those of the other real cameras of its logical camera,
 * keyed by the record number that GetFovRecordId gives each of them. The shared pointer to the
 * model map is held until the parameters have been copied out.
 */
#include "rezaz/controllers/eis/camera_fov_records.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/geometry/camera_model.h"

namespace rezaz {

uint32_t GetFovRecordId(const ModuleSpec& module) {
  constexpr uint32_t kFront = 1;
  const bool is_front = module.position == CameraPosition::kFront || module.position == CameraPosition::kFrontInner ||
                        module.position == CameraPosition::kFrontOuter;
  return is_front ? kFront : AmurControllerUtils::ToMurlaneCameraId(module);
}

StatusOr<decltype(CameraFovRecord::mapping)> BuildFovMapping(const MulticamController& multicam,
                                                             const CameraId& logical_camera, const CameraId& camera) {
  const std::shared_ptr<const CameraModelMap> models = multicam.GetCameraModelMap(logical_camera);
  if (models == nullptr) return NotFoundError("Get GetCameraModelMap failed.");
  const auto model = models->find(camera);
  if (model == models->end()) {
    return NotFoundErrorBuilder() << "Mapping parameters object for camera " << NumberOf(camera);
  }
  decltype(CameraFovRecord::mapping) mapping;
  for (const auto& [other, params] : model->second.camera_fov_mapping_to_others) {
    if (other.GetModuleSpec().instance == SensorInstance::kReal) {
      // All front cameras share the key 1, and try_emplace keeps the first entry for a key. With
      // two front cameras among the others, the mapping therefore holds the parameters of
      // whichever is visited first.
      mapping.try_emplace(GetFovRecordId(other.GetModuleSpec()), params);
    }
  }
  return mapping;
}

}  // namespace rezaz
