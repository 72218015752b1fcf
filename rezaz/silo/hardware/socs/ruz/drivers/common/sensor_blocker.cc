/*
 * Holds one blocker token under a lock that is let go before the barrier is called or a token
 * ends. Acquire goes through Replace when nothing is held.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/common/sensor_blocker.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {

Status SensorBlocker::Acquire(PerCameraBarrier& barrier, const CameraId& camera, std::string_view name) {
  return IsHeld() ? OkStatus() : Replace(barrier, camera, name);
}

Status SensorBlocker::Replace(PerCameraBarrier& barrier, const CameraId& camera, std::string_view name) {
  // The new blocker is taken first, so on failure the old one stays held.
  ASSIGN_OR_RETURN(auto token, barrier.AcquireBlocker(camera, name, Stretched(Milliseconds(10))));
  const MutexLock lock(mutex_);
  token_.swap(token);  // the old one ends after the lock
  return OkStatus();
}

bool SensorBlocker::Release(const Status& status) {
  std::shared_ptr<PerCameraBarrier::BlockerToken> token;
  {
    const MutexLock lock(mutex_);
    token.swap(token_);
  }
  if (token == nullptr) return false;
  // Set before the token ends at the return, so that a waiting sensor sees the abort.
  token->release_status = status;
  return true;
}

bool SensorBlocker::IsHeld() const {
  const MutexLock lock(mutex_);
  return token_ != nullptr;
}

}  // namespace rezaz
