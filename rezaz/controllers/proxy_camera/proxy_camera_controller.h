// The way to the cameras of other devices: which there are, what they can do, and sessions with them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver.h"

namespace rezaz {

inline bool AreProxyCamerasEnabled() { return kEnableProxyCameras.Get(); }

// Nearly every call is one to the other device. Thread-safe.
class ProxyCameraController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kProxyCamera;

  explicit ProxyCameraController(std::shared_ptr<ProxyCameraDriver> driver) : driver_(std::move(driver)) {}

  std::string GetName() const override { return "ProxyCamera"; }

  virtual StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds();
  virtual Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback);

  // What the remote side says of the camera: the streams that the scalers can take, facing, orientation and
  // rotate-and-crop modes; all else is empty.
  virtual StatusOr<std::unique_ptr<CameraCharacteristics>> GetRemoteCameraCharacteristics(ProxyCameraId camera);

  // The same, completed to those of a camera that the framework can use.
  virtual StatusOr<std::unique_ptr<CameraCharacteristics>> GetCameraCharacteristics(ProxyCameraId camera);

  // The stream to ask of the camera for pictures of that size: the closest in shape, then in pixels.
  virtual StatusOr<ProxyStreamConfig> GetStreamConfig(ProxyCameraId camera, Size requested_size,
                                                      Range<int32_t> target_fps_range);

  // Opens the camera and configures its stream; it is closed when the context goes. The pictures lie in memory of the
  // allocator, which must give graphics buffers.
  virtual StatusOr<std::shared_ptr<ProxyCameraContext>> CreateContext(ProxyCameraId camera,
                                                                      const ProxyStreamConfig& config,
                                                                      std::shared_ptr<Allocator> allocator);

  // Of a camera that a context opens: see the driver.
  virtual Status AwaitReady(ProxyCameraId camera) { return driver_->AwaitReady(camera); }

  virtual Status NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason);

 private:
  const std::shared_ptr<ProxyCameraDriver> driver_;
};

}  // namespace rezaz
