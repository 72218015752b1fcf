// A remote camera without a remote side, whose pictures are black. The session with it runs like any other.
#pragma once

#include <memory>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver.h"

namespace rezaz {

// Requests are answered on the thread that makes them.
class FakeProxyCameraDriver : public ProxyCameraDriver {
 public:
  static constexpr ProxyCameraId kCameraId = 100;

  // The camera has the characteristics of one of this device.
  static StatusOr<std::shared_ptr<FakeProxyCameraDriver>> Make(const CameraCharacteristics& characteristics);
  explicit FakeProxyCameraDriver(std::shared_ptr<const CameraMetadata> characteristics);

  StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() override { return std::vector{kCameraId}; }
  StatusOr<std::shared_ptr<const CameraMetadata>> GetCameraCharacteristics(ProxyCameraId camera) override;
  // Announces the camera at once, and never again: it does not go away.
  Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) override;
  Status Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) override;
  Status ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) override;
  Status AwaitReady(ProxyCameraId) override { return OkStatus(); }
  Status ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                               const CameraMetadata& settings) override;
  Status Flush(ProxyCameraId) override { return OkStatus(); }
  Status Close(ProxyCameraId camera) override;
  Status NotifyFailureReason(ProxyCameraId, ProxyFailureReason) override { return OkStatus(); }

 private:
  const std::shared_ptr<const CameraMetadata> characteristics_;

  Mutex mutex_;
  absl::flat_hash_map<ProxyCameraId, ProxyStreamConfig> stream_configs_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<ProxyCameraId, std::weak_ptr<ProxyCameraContext>> contexts_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
