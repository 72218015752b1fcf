#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<CameraId> ModelSpecificDataController::GetDefaultPhysicalCameraId(const CameraId& logical) const {
  ASSIGN_OR_RETURN(const Span<const CameraId> cameras, GetPhysicalCameraIds(logical));
  if (cameras.empty()) {
    return InvalidArgumentErrorBuilder() << "camera_id(" << CameraIdToString(logical) << ") is invalid logical id!";
  }
  return cameras.front();
}

}  // namespace rezaz
