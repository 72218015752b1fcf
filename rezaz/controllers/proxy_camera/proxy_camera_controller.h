// The way to the cameras of other devices.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/sensor/camera_sensor.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

using ProxyCameraId = uint32_t;
// Called on threads of the remote service.
using DeviceStatusCallback = std::function<void(ProxyCameraId, rezaz_api::CameraDeviceStatus)>;

inline bool AreProxyCamerasEnabled() { return GetBoolProperty("persist.vendor.camera.debug.glimwick_enabled", true); }

class ProxyCameraController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kProxyCamera;

  virtual StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() = 0;
  virtual StatusOr<std::unique_ptr<CameraCharacteristics>> GetCameraCharacteristics(ProxyCameraId camera) = 0;
  virtual Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) = 0;
};

}  // namespace rezaz
