// Decides whether a camera may stream beside those that already do, and builds and starts its graph. A session adds
// its camera when its pipelines are built and removes it when they are destroyed. Thread-safe.
//
// A front camera can join a rear camera that has a tele module only while that one is restarted. The addition gives
// the running session half a second to pause in WaitForCameraAddition. That waits for the end of the addition, but
// gives up after half a second too, so the session calls it again until it succeeds.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/camera_device_session_manager.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

struct ActiveCameraDevice {
  CameraDeviceSessionManager* session_manager = nullptr;  // lives at least until the camera is removed
  bool is_logical_camera = false;
  bool is_front_camera = false;
  bool is_1p_camera_app = false;
  bool physical_streams_grouped = false;
};

class ActiveCameraDeviceTracker {
 public:
  static ActiveCameraDeviceTracker& GetInstance();

  // -EINVAL, with the reason logged, when the camera is refused or its graph does not start.
  status_t AddCamera(uint32_t camera_id, const ActiveCameraDevice& camera);
  // Destroys the camera's graph. -EINVAL for a camera that is not tracked.
  status_t RemoveCamera(uint32_t camera_id);
  // Returns at once unless an addition waits for a restart. -ETIMEDOUT when that is not done in half a second.
  status_t WaitForCameraAddition();

 private:
  ActiveCameraDeviceTracker() = default;

  bool IsTeleCameraActive() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool MayAdd(uint32_t camera_id, const ActiveCameraDevice& camera) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Lets go of the mutex while it waits for the running session.
  void AwaitPause(uint32_t camera_id) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool RestartActiveCameras() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Held while graphs are built, started and destroyed. Never taken by a graph's threads.
  Mutex mutex_;
  absl::flat_hash_map<uint32_t, ActiveCameraDevice> active_camera_devices_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<SoftwareFence> add_camera_device_start_fence_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<SoftwareFence> add_camera_device_done_fence_ ABSL_GUARDED_BY(mutex_);
  std::atomic<bool> adding_camera_device_ = false;  // read without the mutex after every request
};

}  // namespace rezaz
