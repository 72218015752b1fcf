// Keeps the sensors of a logical camera's lead and follower in step where no wire does. It gathers both cameras'
// settings of each request, and then delays the sensor that would be early. Thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/multisensor/joint_stream_on.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class MultisensorCoordinator {
 public:
  // How far the two cameras' frames of one request differ.
  struct SyncReport {
    uint32_t request_id = 0;
    Duration reported_sync_diff;  // in their starts
    Duration exposure_diff;
  };

  // One of `expected` cameras hands in its settings. The first gets a fence that is done when all have, and the others
  // null. With `synchronize`, the later cameras take the first one's frame time where theirs is nearly the same.
  StatusOr<std::shared_ptr<Fence>> CollectSettings(const CameraId& camera, SensorDriver& driver, uint32_t request_id,
                                                   bool synchronize, uint32_t expected,
                                                   rezaz_api::SensorPerFrameSettings& settings);

  // No camera of that one's session is to wait for that request, or for any up to the newest one.
  void CancelRequest(const CameraId& camera, uint32_t request_id);
  void ReleaseLatestRequest(const CameraId& camera);

  bool UsesSoftwareSync() const;
  std::optional<SyncReport> GetSyncReport(const CameraId& camera, uint32_t request_id) const;

  JointStreamOn& joint_stream_on() { return joint_stream_on_; }

  void RemoveCamera(const CameraId& camera);
  void Reset();

 private:
  struct SettingsRecord {
    CameraId camera;
    SensorDriver* driver;
    rezaz_api::SensorSyncRole sync_role;
    Duration frame_duration;
    Duration exposure_time;
    int32_t decimation_factor;
    bool thermally_throttled;
  };
  struct RequestSyncEntry {
    const SettingsRecord* Find(rezaz_api::SensorSyncRole role) const;

    CameraPosition side = {};  // a session has the cameras of one; another counts its requests for itself
    uint32_t request_id = 0;
    uint32_t expected = 0;
    uint32_t received = 0;
    std::vector<SettingsRecord> settings;                 // in the order of their arrival
    std::shared_ptr<SoftwareFence> settings_ready_fence;  // null: the request was cancelled before any came
  };

  RequestSyncEntry* FindRequest(const CameraId& camera, uint32_t request_id) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  RequestSyncEntry& AddRequest(RequestSyncEntry entry) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void MatchFrameTime(const SettingsRecord& peer, rezaz_api::SensorPerFrameSettings& settings)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status HandleCameraSync(const RequestSyncEntry& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ChooseSyncMode(SensorDriver& lead, SensorDriver& follower, bool thermally_throttled)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  JointStreamOn joint_stream_on_;  // its lock is taken after this one

  mutable Mutex mutex_;
  std::deque<RequestSyncEntry> pending_requests_ ABSL_GUARDED_BY(mutex_);  // the latest, oldest first
  absl::flat_hash_map<CameraId, SyncReport> sync_reports_ ABSL_GUARDED_BY(mutex_);
  bool use_sw_sync_ ABSL_GUARDED_BY(mutex_) = false;
  bool hw_sync_compatible_ ABSL_GUARDED_BY(mutex_) = true;
};

}  // namespace rezaz
