#include "rezaz/drivers/sensors/multisensor/streaming_permissions.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status StreamingPermissions::Acquire(const CameraId& camera, Duration timeout) {
  MutexLock lock(mutex_);
  const auto is_available = [&] {
    mutex_.AssertHeld();
    return maximum_concurrent_sensor_num_ < 1 || std::ssize(streaming_cameras_) < maximum_concurrent_sensor_num_ ||
           streaming_cameras_.contains(camera);
  };
  if (!is_available()) {
    LOG(INFO) << "Cam " << CameraIdToString(camera) << " wants to get permission to stream, but "
              << maximum_concurrent_sensor_num_ << " other sensors are possibly streaming right now. Wait until"
              << " one of the sensors release their streaming permission.";
  }
  if (!stream_permission_cv_.WaitFor(mutex_, timeout, is_available)) {
    return ResourceExhaustedErrorBuilder() << "Activate sensor num " << streaming_cameras_.size() + 1
                                           << " maximum allowed num " << maximum_concurrent_sensor_num_;
  }
  streaming_cameras_.insert(camera);
  return OkStatus();
}

void StreamingPermissions::Inherit(const CameraId& camera) {
  MutexLock lock(mutex_);
  streaming_cameras_.insert(camera);
}

void StreamingPermissions::Release(const CameraId& camera) {
  MutexLock lock(mutex_);
  if (streaming_cameras_.erase(camera) > 0) stream_permission_cv_.SignalAll();
}

}  // namespace rezaz
