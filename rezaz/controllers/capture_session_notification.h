// Who hears of a capture session that opens or closes, and in which order. For DeviceContext, which says what its
// callers get.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class DeviceContext;

Status NotifyOfOpenedSession(const DeviceContext& context, const CameraId& camera, uint64_t device_state);
Status NotifyOfClosedSession(const DeviceContext& context, const CameraId& camera);

}  // namespace rezaz
