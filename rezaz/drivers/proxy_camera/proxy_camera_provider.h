// The cameras that a connected remote service offers, by number.
#pragma once

#include <memory>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "platform/android/services/camera_connectivity.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_id.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Thread-safe, except for SetCallback.
class ProxyCameraProvider {
 public:
  using ICameraProvider = aidl::com::vorivu::orlex::camera::connectivity::hal::provider::ICameraProvider;
  using ICameraProviderCallback =
      aidl::com::vorivu::orlex::camera::connectivity::hal::provider::ICameraProviderCallback;
  using ICameraDevice = aidl::com::vorivu::orlex::camera::connectivity::hal::device::ICameraDevice;

  // The process is that of the service, and outlives this object.
  ProxyCameraProvider(std::shared_ptr<ICameraProvider> provider, Peer& process);
  // Reports every camera that it has ever listed or announced as gone.
  ~ProxyCameraProvider();

  // One name that is no number fails the whole list.
  StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds();
  StatusOr<std::shared_ptr<ICameraDevice>> GetCameraDevice(ProxyCameraId camera);

  // An empty callback changes nothing.
  Status SetCallback(DeviceStatusCallback callback);

 private:
  // Outlives this object in calls of the remote service.
  struct KnownCameras {
    Mutex mutex;
    absl::flat_hash_set<ProxyCameraId> ids ABSL_GUARDED_BY(mutex);
  };

  const std::shared_ptr<ICameraProvider> provider_;
  Peer& process_;
  const std::shared_ptr<KnownCameras> known_cameras_ = std::make_shared<KnownCameras>();
  std::shared_ptr<ICameraProviderCallback> provider_callback_;
  DeviceStatusCallback callback_;
};

}  // namespace rezaz
