// The barrier as seen by whoever takes the step. It must live in a shared pointer, which its tokens hold too.
//
//   ASSIGN_OR_RETURN(auto exclusive, barrier->Wait(camera_id, Seconds(1)));
//   return sensor.StreamOn(exclusive->kernel_fence);
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/node_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier.h"

namespace rezaz {

class PerCameraBarrierImpl : public PerCameraBarrier, public std::enable_shared_from_this<PerCameraBarrierImpl> {
 public:
  // No blocker can be acquired until it is dropped.
  struct ExclusiveBlockerToken {
    std::shared_ptr<QmisFence> kernel_fence;  // may be null
  };

  StatusOr<std::shared_ptr<BlockerToken>> AcquireBlocker(const CameraId& camera_id, std::string_view name,
                                                         Duration timeout) override;
  bool IsWaiting(const CameraId& camera_id) const override;
  Status WaitUntilNotWaiting(const CameraId& camera_id, Duration timeout) const override;
  Status WaitUntilStepTaken(const CameraId& camera_id, Duration timeout) const override;

  // Waits for all blockers and forgets them; the step is taken while the token is held.
  // Aborted: as soon as a blocker is released so. DeadlineExceeded: the blockers stay for the next wait.
  // FailedPrecondition: another exclusive token is held.
  StatusOr<std::shared_ptr<ExclusiveBlockerToken>> Wait(const CameraId& camera_id, Duration timeout);

  // Until there is a blocker that the next wait will hear of, held or released.
  Status WaitUntilBlocked(const CameraId& camera_id, Duration timeout) const;

  // Forgets the released blockers, so that an old abort does not end the next wait. Always OK.
  Status RemoveSignaledBlockers(const CameraId& camera_id);

  // The same for the oldest aborts alone, where a later one may have come already. Returns how many there were.
  int RemoveAborts(const CameraId& camera_id, int at_most);

 private:
  struct Blocker {
    std::string name;
    std::optional<Status> release_status;  // none while it is held
  };
  struct CameraState {
    std::vector<std::shared_ptr<Blocker>> blockers;  // in the order of acquisition
    std::shared_ptr<QmisFence> pending_fence;
    bool exclusive_token_held = false;
    int waiters = 0;
  };
  struct HeldBlocker;
  struct HeldExclusiveBlocker;

  std::string BlockersToString(const CameraId& camera_id) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  mutable Mutex mutex_;      // guards all blockers, too
  mutable CondVar changed_;  // a token was released or a wait has ended
  // Entries are made when first asked for, and stay.
  mutable absl::node_hash_map<CameraId, CameraState> cameras_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
