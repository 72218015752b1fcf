// The place where a driver keeps one blocker of a camera's sensor (of its start, its stop, or its restart after a
// hang). The driver's callers and its event thread both take and drop it. Thread-safe; no lock is held while the
// barrier is called.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier.h"

namespace rezaz {

class SensorBlocker {
 public:
  // Keeps a blocker that is held already. DeadlineExceeded when the sensor is taking the step and does not finish it
  // within 10 ms.
  Status Acquire(PerCameraBarrier& barrier, const CameraId& camera, std::string_view name);

  // The same, but a blocker that is held gives way to the new one, without a gap between them.
  Status Replace(PerCameraBarrier& barrier, const CameraId& camera, std::string_view name);

  // Whether one was held. With Aborted the sensor does not take the step.
  bool Release(const Status& status = OkStatus());

  bool IsHeld() const;

 private:
  mutable Mutex mutex_;
  std::shared_ptr<PerCameraBarrier::BlockerToken> token_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
