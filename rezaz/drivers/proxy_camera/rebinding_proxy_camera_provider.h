// Keeps the connection to the service of the remote cameras: binds to it, and again whenever it was lost. A camera is
// announced as present with each connection, and as gone when that ends.
#pragma once

#include <memory>
#include <thread>
#include <vector>

#include "platform/android/services/camera_services.h"
#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_provider.h"
#include "rezaz/drivers/proxy_camera/rebind_backoff.h"

namespace rezaz {

// Thread-safe. Cameras are announced as gone under the lock, so the status callback must not call back for a camera
// that is gone. A service that hangs is treated as one that was lost.
class RebindingProxyCameraProvider {
 public:
  // Begins to bind at once, on a thread of its own.
  static std::shared_ptr<RebindingProxyCameraProvider> Create(const RebindDelays& delays = {});
  explicit RebindingProxyCameraProvider(const RebindDelays& delays);
  ~RebindingProxyCameraProvider();

  // Unavailable while there is no connection.
  StatusOr<std::vector<ProxyCameraId>> GetProxyCameraIds();
  StatusOr<std::shared_ptr<ProxyCameraProvider::ICameraDevice>> GetCameraDevice(ProxyCameraId camera);

  // For this connection and all later ones.
  Status SetCallback(DeviceStatusCallback callback);

  // That of the remote cameras, through which all their objects are called.
  Peer& process() { return process_; }

 private:
  using IServiceBinder = aidl::com::vorivu::orlex::camera::services::binder::IServiceBinder;
  class Connection;

  enum class Request { kLook, kGiveUp };  // whether there is a connection; the one that there is

  void RebindLoop();
  void RequestRebind() { requests_.Push(Request::kLook); }
  bool IsBound();
  Status Bind();
  Status Unbind();
  Status ConnectServiceBinder() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Events, on binder threads.
  void OnNullBinding();
  void OnServiceConnected(const ndk::SpAIBinder& service);
  Status AdoptProvider(const std::shared_ptr<ProxyCameraProvider::ICameraProvider>& remote);
  void OnServiceDisconnected();
  static void OnServiceBinderDied(void* self);

  std::shared_ptr<Connection> connection_;
  RebindBackoff backoff_;
  BlockingQueue<Request> requests_;  // to the thread
  Peer binder_process_{"camera services"};
  Peer process_{"remote camera", [this] { requests_.Push(Request::kGiveUp); }};

  Mutex mutex_;
  std::shared_ptr<IServiceBinder> service_binder_ ABSL_GUARDED_BY(mutex_);
  bool bind_requested_ ABSL_GUARDED_BY(mutex_) = false;                    // the service knows connection_
  std::unique_ptr<ProxyCameraProvider> provider_ ABSL_GUARDED_BY(mutex_);  // null without a connection
  DeviceStatusCallback callback_ ABSL_GUARDED_BY(mutex_);

  std::thread thread_;
  // Goes first, and waits for its running callback.
  ndk::ScopedAIBinder_DeathRecipient death_recipient_;
};

}  // namespace rezaz
