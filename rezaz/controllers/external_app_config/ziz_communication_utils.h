#pragma once

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class DeviceContext;

// Asks the configuration provider about the camera of a session, and hands the hints to the power controller. Once for
// each top-level graph, before it is built. Fails only on a device without that controller; the graph can do without
// the provider.
Status UpdateExternalAppConfig(const DeviceContext& device_context, const CameraId& camera);

}  // namespace rezaz
