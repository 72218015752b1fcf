/*
 * Keeps a list of blockers for each camera and lets a waiter go on when all of them are released
 * or one is aborted. AcquireBlocker() adds a record and hands out a token whose destructor writes
 * back the status and the fence; Wait() then clears the list and gives out an exclusive token,
 * which keeps new blockers out until it is dropped. The state is under one mutex, and one
 * condition variable wakes the waiters, who each test their own condition again.
 */
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

// Callers hold it as a BlockerToken, which has no virtual destructor; make_shared remembers the
// real type, so dropping the last reference still runs the destructor below.
struct PerCameraBarrierImpl::HeldBlocker : BlockerToken {
  HeldBlocker(std::shared_ptr<PerCameraBarrierImpl> owner, CameraState& state, std::string_view name)
      : barrier(std::move(owner)), camera(state), blocker(std::make_shared<Blocker>(Blocker{std::string(name)})) {}

  ~HeldBlocker() {
    LOG(INFO) << "Blocker for " << blocker->name << " released with status: " << release_status
              << (kernel_fence != nullptr
                      ? " with qmis fence, which will be waited at sensor start transaction in kernel"
                      : " without qmis fence.");
    // In one step, so that no waiter sees the release without its fence. The fence replaced ends after the lock.
    MutexLock lock(barrier->mutex_);
    blocker->release_status = release_status;
    // A null fence replaces an earlier one as well: when one blocker is released with a fence and
    // the next without, the camera has none pending.
    camera.pending_fence.swap(kernel_fence);
    barrier->changed_.SignalAll();
  }

  const std::shared_ptr<PerCameraBarrierImpl> barrier;
  // Stays valid because entries are never erased and a node_hash_map does not move them when it
  // grows.
  CameraState& camera;
  // Shared with the camera's list, as either may let go first: an aborted wait clears the list
  // while other tokens are still held.
  const std::shared_ptr<Blocker> blocker;
};

// Takes the pending fence out of the camera, so that the next wait cannot get it again. Must be
// made under the mutex, as Wait() does.
struct PerCameraBarrierImpl::HeldExclusiveBlocker : ExclusiveBlockerToken {
  HeldExclusiveBlocker(std::shared_ptr<PerCameraBarrierImpl> owner, CameraState& state)
      : ExclusiveBlockerToken{std::move(state.pending_fence)}, barrier(std::move(owner)), camera(state) {}

  ~HeldExclusiveBlocker() {
    MutexLock lock(barrier->mutex_);
    camera.exclusive_token_held = false;
    barrier->changed_.SignalAll();
  }

  const std::shared_ptr<PerCameraBarrierImpl> barrier;
  CameraState& camera;
};

StatusOr<std::shared_ptr<PerCameraBarrier::BlockerToken>> PerCameraBarrierImpl::AcquireBlocker(
    const CameraId& camera_id, std::string_view name, Duration timeout) {
  MutexLock lock(mutex_);
  CameraState& camera = cameras_[camera_id];
  if (!changed_.WaitFor(mutex_, timeout, [&] { return !camera.exclusive_token_held; })) {
    return DeadlineExceededErrorBuilder()
           << "Timed out waiting for exclusive blocker for" << BlockersToString(camera_id) << " to be freed";
  }
  auto token = std::make_shared<HeldBlocker>(shared_from_this(), camera, name);
  camera.blockers.push_back(token->blocker);
  // Wakes WaitUntilBlocked(). A Wait() under way tests again too, and now waits for this blocker
  // as well.
  changed_.SignalAll();
  LOG(INFO) << "Blocker for " << name << " acquired";
  return token;
}

StatusOr<std::shared_ptr<PerCameraBarrierImpl::ExclusiveBlockerToken>> PerCameraBarrierImpl::Wait(
    const CameraId& camera_id, Duration timeout) {
  MutexLock lock(mutex_);
  CameraState& camera = cameras_[camera_id];
  Status abort;
  const auto is_decided = [&] {
    bool all_released = true;
    for (const auto& blocker : camera.blockers) {
      const std::optional<Status>& status = blocker->release_status;
      all_released &= status.has_value();
      if (abort.ok() && status && status->code() == StatusCode::kAborted) abort = *status;
    }
    // With no blockers all_released stays true, so the wait ends at once. A held exclusive token
    // also ends it, to be reported as an error below.
    return all_released || !abort.ok() || camera.exclusive_token_held;
  };
  ++camera.waiters;
  const bool decided = changed_.WaitFor(mutex_, timeout, is_decided);
  --camera.waiters;
  // For WaitUntilNotWaiting(). The mutex is kept until the return, so those woken see the list and
  // the flag as this wait leaves them.
  changed_.SignalAll();

  // Of two waits that the same release ends, the first to get the mutex takes the token and the
  // second fails here.
  if (camera.exclusive_token_held) {
    return FailedPreconditionErrorBuilder() << "Cannot call Wait while ExclusiveBlocker token for "
                                            << BlockersToString(camera_id) << " has not been freed";
  }
  if (!decided) return DeadlineExceededErrorBuilder() << "Un-freed Blocker tokens: " << BlockersToString(camera_id);
  camera.blockers.clear();
  if (!abort.ok()) {
    changed_.SignalAll();
    LOG(INFO) << "Blocker owners abort the barrier to wait: " << abort;
    return abort;
  }
  camera.exclusive_token_held = true;
  return std::make_shared<HeldExclusiveBlocker>(shared_from_this(), camera);
}

bool PerCameraBarrierImpl::IsWaiting(const CameraId& camera_id) const {
  MutexLock lock(mutex_);
  return cameras_[camera_id].waiters > 0;
}

Status PerCameraBarrierImpl::WaitUntilNotWaiting(const CameraId& camera_id, Duration timeout) const {
  MutexLock lock(mutex_);
  const CameraState& camera = cameras_[camera_id];
  if (changed_.WaitFor(mutex_, timeout, [&] { return camera.waiters == 0; })) return OkStatus();
  return DeadlineExceededErrorBuilder() << "Failed to wait for the blockers " << BlockersToString(camera_id);
}

Status PerCameraBarrierImpl::WaitUntilStepTaken(const CameraId& camera_id, Duration timeout) const {
  MutexLock lock(mutex_);
  const CameraState& camera = cameras_[camera_id];
  // An empty list alone is not enough: Wait() clears it before the step, which is over only when
  // the exclusive token is dropped.
  if (changed_.WaitFor(mutex_, timeout, [&] { return camera.blockers.empty() && !camera.exclusive_token_held; })) {
    return OkStatus();
  }
  return DeadlineExceededErrorBuilder() << "Nobody has waited for the blockers " << BlockersToString(camera_id);
}

Status PerCameraBarrierImpl::WaitUntilBlocked(const CameraId& camera_id, Duration timeout) const {
  MutexLock lock(mutex_);
  const CameraState& camera = cameras_[camera_id];
  if (changed_.WaitFor(mutex_, timeout, [&] { return !camera.blockers.empty(); })) return OkStatus();
  return DeadlineExceededErrorBuilder() << "Nobody has acquired a blocker for camera " << CameraIdToString(camera_id);
}

Status PerCameraBarrierImpl::RemoveSignaledBlockers(const CameraId& camera_id) {
  MutexLock lock(mutex_);
  std::erase_if(cameras_[camera_id].blockers, [](const auto& blocker) { return blocker->release_status.has_value(); });
  changed_.SignalAll();
  return OkStatus();
}

int PerCameraBarrierImpl::RemoveAborts(const CameraId& camera_id, int at_most) {
  MutexLock lock(mutex_);
  int removed = 0;
  std::erase_if(cameras_[camera_id].blockers, [&](const auto& blocker) {
    const std::optional<Status>& status = blocker->release_status;
    // The list is in order of acquisition, so the oldest go first: with at_most 1 and two aborts,
    // the second stays for the next wait.
    const bool is_old = removed < at_most && status && status->code() == StatusCode::kAborted;
    removed += is_old;
    return is_old;
  });
  if (removed > 0) changed_.SignalAll();
  return removed;
}

std::string PerCameraBarrierImpl::BlockersToString(const CameraId& camera_id) const {
  std::string text = StrCat("[blockers pending for camera id(", CameraIdToString(camera_id), "): ");
  for (const auto& blocker : cameras_[camera_id].blockers) {
    StrAppend(&text, blocker->name, blocker->release_status ? " Status: Signaled;" : " Status: Not Signaled;");
  }
  return text + "]";
}

}  // namespace rezaz
