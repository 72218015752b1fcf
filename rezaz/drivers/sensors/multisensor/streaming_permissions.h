// Keeps the number of sensors that stream at once within what the device can bear. Thread-safe.
#pragma once

#include <cstdint>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class StreamingPermissions {
 public:
  explicit StreamingPermissions(int32_t maximum) : maximum_concurrent_sensor_num_(maximum) {}

  // Waits until another camera gives its permission back; ResourceExhausted when none does. A camera has at most one.
  Status Acquire(const CameraId& camera, Duration timeout);

  // For a camera that takes a running sensor over from its sibling.
  void Inherit(const CameraId& camera);

  void Release(const CameraId& camera);

 private:
  const int32_t maximum_concurrent_sensor_num_;  // 0: no limit
  Mutex mutex_;
  CondVar stream_permission_cv_;
  absl::flat_hash_set<CameraId> streaming_cameras_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
