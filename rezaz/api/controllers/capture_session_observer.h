// The one way in which a controller hears of capture sessions.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"

namespace rezaz {

// A second base of the controllers that controllers/capture_session_notification.cc lists. The sensors' controller gets
// the physical camera, which it powers; all others get the camera that the framework opened. Calls for different
// cameras may come at once.
class CaptureSessionObserver {
 public:
  virtual ~CaptureSessionObserver() = default;
  virtual void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) = 0;
  virtual void NotifyCaptureSessionClose(const CameraId& camera) = 0;
};

}  // namespace rezaz
