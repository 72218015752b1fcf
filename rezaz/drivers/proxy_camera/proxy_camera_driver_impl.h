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

// Owned by a shared pointer, since calls of the remote service may outlast it. Thread-safe. A remote camera that takes
// long to open, to configure or to close does so behind the caller's back, and takes no request until it is ready. One
// that refuses then is asked again while requests come, so that a session comes to life when the camera is free.
class ProxyCameraDriverImpl : public ProxyCameraDriver, public std::enable_shared_from_this<ProxyCameraDriverImpl> {
 public:
  // Begins to look for the service.
  explicit ProxyCameraDriverImpl(const RebindDelays& delays = {})
      : provider_(RebindingProxyCameraProvider::Create(delays)) {}
  ~ProxyCameraDriverImpl() override;

  StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds() override { return provider_->GetProxyCameraIds(); }
  StatusOr<std::shared_ptr<const CameraMetadata>> GetCameraCharacteristics(ProxyCameraId camera) override;
  // A camera that goes away is flushed first, and so is who waits for its pictures.
  Status SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) override;
  Status Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) override;
  Status ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) override;
  Status AwaitReady(ProxyCameraId camera) override;
  Status ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                               const CameraMetadata& settings) override;
  Status Flush(ProxyCameraId camera) override;
  Status Close(ProxyCameraId camera) override;
  Status NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason) override;

 private:
  using ICameraDevice = aidl::com::vorivu::orlex::camera::connectivity::hal::device::ICameraDevice;
  using ICameraDeviceSession = aidl::com::vorivu::orlex::camera::connectivity::hal::device::ICameraDeviceSession;

  struct Streams {
    aidl::com::vorivu::orlex::camera::connectivity::hal::device::StreamConfiguration configuration;
    std::string_view failure;  // what an error begins with
  };
  struct RemoteSession {
    const ProxyCameraId camera;
    const std::shared_ptr<ICameraDevice> device;
    const std::weak_ptr<ProxyCameraContext> context;

    // These are read and written on the thread that calls the remote side, so that a call finds what the calls before
    // it have brought, even if nobody waited for them.
    std::shared_ptr<ICameraDeviceSession> session = nullptr;  // until the camera has opened
    std::optional<Streams> missing_streams = std::nullopt;    // that it is still to be configured with
    Status outcome;                                           // of the latest preparation

    std::atomic<int> steps_left = 0;        // preparations that are under way
    std::atomic<bool> has_refused = false;  // the latest of them
    std::atomic<int64_t> asked_at_ns = 0;   // boot clock: the latest began
  };
  struct OpenCamera {
    std::shared_ptr<RemoteSession> remote;
    std::weak_ptr<ProxyCameraContext> context;
    std::optional<uint32_t> stream_id = std::nullopt;  // of the configured stream
  };

  // What the remote side has said last.
  struct KnownCamera {
    std::shared_ptr<ICameraDevice> device;
    std::shared_ptr<const CameraMetadata> characteristics;
  };

  StatusOr<KnownCamera> AskAboutCamera(ProxyCameraId camera);
  // Does not ask while other cameras wait, and then names what was known when the session was configured.
  StatusOr<KnownCamera> GetCamera(ProxyCameraId camera);
  StatusOr<OpenCamera> Find(ProxyCameraId camera);
  Status CheckReady(const RemoteSession& remote) const;
  // Opens the camera and configures its streams, as far as that has not been done. Null: no new streams.
  Status Prepare(const std::shared_ptr<RemoteSession>& remote, std::optional<Streams> streams, Duration patience) const;
  static Status OpenRemote(RemoteSession& remote);
  static Status ConfigureRemote(RemoteSession& remote);
  Status SendFailureReason(ProxyCameraId camera, ProxyFailureReason reason);
  void OnCameraGone(ProxyCameraId camera);

  const std::shared_ptr<RebindingProxyCameraProvider> provider_;
  std::atomic<int64_t> last_buffer_id_ = 0;

  Mutex mutex_;
  absl::flat_hash_map<ProxyCameraId, OpenCamera> open_cameras_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<ProxyCameraId, KnownCamera> known_cameras_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
