// The cameras that the remote service offers.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "platform/android/services/camera_connectivity.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_device_callback.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver.h"
#include "rezaz/drivers/proxy_camera/rebinding_proxy_camera_provider.h"

namespace rezaz {

// Owned by a shared pointer, since calls of the remote service may outlast it. Thread-safe.
class ProxyCameraDriverImpl : public ProxyCameraDriver, public std::enable_shared_from_this<ProxyCameraDriverImpl> {
 public:
  // Begins to look for the service.
  explicit ProxyCameraDriverImpl(const RebindDelays& delays = {})
      : provider_(RebindingProxyCameraProvider::Create(delays)) {}
  ~ProxyCameraDriverImpl() override;

  StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() override { return provider_->GetProxyCameraIds(); }
  StatusOr<std::shared_ptr<const CameraMetadata>> GetCameraCharacteristics(ProxyCameraId camera) override;
  // A camera that goes away is flushed first.
  Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) override;
  Status Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) override;
  Status ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) override;
  Status ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                               const CameraMetadata& settings) override;
  Status Flush(ProxyCameraId camera) override;
  Status Close(ProxyCameraId camera) override;
  Status NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason) override;

 private:
  using ICameraDeviceSession = aidl::com::vorivu::orlex::camera::connectivity::hal::device::ICameraDeviceSession;

  struct OpenCamera {
    std::shared_ptr<ICameraDeviceSession> session;
    std::shared_ptr<ProxyCameraDeviceCallback> callback;
    std::optional<uint32_t> stream_id = std::nullopt;  // of the configured stream
  };

  StatusOr<OpenCamera*> Find(ProxyCameraId camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SendFailureReason(ProxyCameraId camera, ProxyFailureReason reason);

  const std::shared_ptr<RebindingProxyCameraProvider> provider_;
  std::atomic<int64_t> last_buffer_id_ = 0;

  // Held during calls of a session. The provider's may be taken before it, never after.
  Mutex mutex_;
  absl::flat_hash_map<ProxyCameraId, OpenCamera> open_cameras_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
