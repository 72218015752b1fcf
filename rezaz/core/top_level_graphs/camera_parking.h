// Opening a logical camera powers up all the cameras behind it; this switches off those that a graph does not use.
#pragma once

#include <set>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class DeviceContext;

// Does nothing when `opened` is a single camera. A camera stays on while its virtual twin is used.
Status ParkUnusedCameras(const CameraId& opened, const std::set<CameraId>& configured,
                         const DeviceContext& device_context);

}  // namespace rezaz
