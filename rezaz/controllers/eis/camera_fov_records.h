// What the nodes of the capture-pipeline library must know of all cameras of a logical camera, to blend from one to the
// other. Sent by AmurControllerUtils::SendPerCameraSpecData.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {

// The property that takes the records, of the stabilising and of the rectifying node.
inline constexpr char kCameraFovProperty[] = "fluxscope.serialized_camera_specific_data";

// The key of a camera's record. All front cameras have the same.
uint32_t GetFovRecordId(const ModuleSpec& module);

// How the picture of `camera` maps to those of the others, without the virtual ones. NotFound while the logical camera
// has no session.
StatusOr<decltype(CameraFovRecord::mapping)> BuildFovMapping(const MulticamController& multicam,
                                                             const CameraId& logical_camera, const CameraId& camera);

}  // namespace rezaz
