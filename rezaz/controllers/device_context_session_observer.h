// How the device context tells a controller of capture sessions without knowing its interface.
#pragma once

#include "rezaz/api/camera/camera_id.h"

namespace rezaz {

// A second base of the controllers that device_context_sessions.cc lists by identifier. The sensors' controller gets
// the physical camera, which it powers; all others get the camera that the framework opened. Calls for different
// cameras may come at once.
class CaptureSessionObserver {
 public:
  virtual ~CaptureSessionObserver() = default;
  virtual void NotifyCaptureSessionOpen(const CameraId& camera) = 0;
  virtual void NotifyCaptureSessionClose(const CameraId& camera) = 0;
};

}  // namespace rezaz
