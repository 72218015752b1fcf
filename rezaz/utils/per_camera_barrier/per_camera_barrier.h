// Holds up one step of a camera, such as the start of its sensor, until everyone who acquired a blocker has dropped it.
// This is the side of the drivers that must be ready first. Cameras never delay each other. Thread-safe.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class QmisFence;

class PerCameraBarrier {
 public:
  // Released with its last reference; both members may be set before that.
  struct BlockerToken {
    Status release_status;  // Aborted: the step must not be taken. Any other error is only logged.
    // The step also waits for it, in the kernel. Only that of the blocker released last counts.
    std::shared_ptr<QmisFence> kernel_fence;
  };

  virtual ~PerCameraBarrier() = default;

  // Waits while the step is being taken; DeadlineExceeded when that takes too long.
  virtual StatusOr<std::shared_ptr<BlockerToken>> AcquireBlocker(const CameraId& camera_id, std::string_view name,
                                                                 Duration timeout) = 0;

  // Whether someone waits for the camera's blockers to be released.
  virtual bool IsWaiting(const CameraId& camera_id) const = 0;
  virtual Status WaitUntilNotWaiting(const CameraId& camera_id, Duration timeout) const = 0;  // only tests call it

  // Until the step for which the camera's blockers were acquired has been taken, or there are none.
  virtual Status WaitUntilStepTaken(const CameraId& camera_id, Duration timeout) const = 0;
};

}  // namespace rezaz
