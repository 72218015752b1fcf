// Starts the lead's and the follower's sensor back to back, on the thread of whichever camera is ready last.
// Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class JointStreamOn {
 public:
  struct Camera {
    CameraId id;
    SensorDriver* driver;
  };
  using Result = StatusOr<std::shared_ptr<QmisFence>>;

  // Both are to start with that request.
  void Plan(uint32_t request_id, const Camera& lead, const Camera& follower);

  // Returns what the camera's own driver has answered. Without a plan, or when the other does not come, the sensor
  // starts alone. `ispfe_fence` may be null.
  Result SyncStreamOn(uint32_t request_id, const Camera& camera, std::shared_ptr<QmisFence> ispfe_fence);

  // The camera will not start as planned: nobody is to wait for it.
  void Withdraw(const CameraId& camera);
  void Reset();

 private:
  struct Participant {
    Camera camera;
    bool arrived = false;
    std::shared_ptr<QmisFence> ispfe_fence;
    std::optional<Result> result;
  };
  struct StreamOnSyncEntry {
    Participant* Find(const CameraId& camera);

    Participant lead;
    Participant follower;
    bool withdrawn = false;
  };

  // Empty: the camera is to start alone.
  std::optional<Result> StartTogether(uint32_t request_id, const Camera& camera,
                                      const std::shared_ptr<QmisFence>& ispfe_fence)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(stream_on_sync_mutex_);
  void WithdrawLocked(const CameraId& camera) ABSL_EXCLUSIVE_LOCKS_REQUIRED(stream_on_sync_mutex_);

  Mutex stream_on_sync_mutex_;  // also guards the entries, which a waiting camera keeps alive
  CondVar decided_;
  absl::flat_hash_map<uint32_t, std::shared_ptr<StreamOnSyncEntry>> stream_on_entries_
      ABSL_GUARDED_BY(stream_on_sync_mutex_);
};

}  // namespace rezaz
