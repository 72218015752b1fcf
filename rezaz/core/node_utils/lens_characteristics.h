// For nodes whose algorithm is told of the camera's lens when a session starts.
#pragma once

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {

// Never null, and with a lens. The error names the node.
inline StatusOr<const CameraCharacteristics*> GetCharacteristicsWithLens(const ModelSpecificDataController& model_data,
                                                                         const CameraId& camera, const Node& node) {
  ASSIGN_OR_RETURN(const CameraCharacteristics* camera_characteristics, model_data.GetCameraCharacteristics(camera),
                   node << " failed to get camera characteristics.");
  CHECK(camera_characteristics != nullptr) << node << ": null camera_characteristics";
  if (!camera_characteristics->lens_infos.empty()) return camera_characteristics;
  return FailedPreconditionErrorBuilder() << node << ": no lens information in camera characteristics.";
}

}  // namespace rezaz
