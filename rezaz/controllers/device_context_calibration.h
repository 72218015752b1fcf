// Which cameras a service has given a replacement module, for the graph builders and the 3A nodes.
#pragma once

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"

namespace rezaz {

class DeviceContext;

// Of each physical camera of a logical one, or of the single camera itself. Fatal without model data that knows it.
// Only tests call it.
absl::flat_hash_map<CameraId, bool> GetReplacementModuleFlags(const CameraId& camera_id,
                                                              const DeviceContext* device_context);

// False, with a warning, for a camera without calibration.
bool IsReplacementModule(const CameraId& camera_id, const DeviceContext* device_context);

}  // namespace rezaz
