#include "rezaz/drivers/sensors/multisensor/request_order.h"

#include "rezaz/api/log/log.h"
#include "rezaz/drivers/sensors/held_since.h"

namespace rezaz {

void RequestOrder::NoteApplied(const CameraId& camera, uint32_t request_id, const SensorDriver& driver) {
  MutexLock lock(mutex_);
  if (!last_request_.has_value() || request_id >= last_request_->id) {
    last_request_ = {request_id, camera, driver.GetFrameTimeReference(), driver.GetFrameTime(0, false), SensorNow()};
    return;
  }
  const CameraId& last = last_request_->camera;
  if (last.GetModuleSpec().position != camera.GetModuleSpec().position) return;  // of another session
  // No warning: the sensor nodes of a logical camera run side by side, and either may be ahead.
  LOG(INFO) << "out-of-order: " << CameraIdToString(camera) << "(" << camera.GetVorivuCameraHalIdDeprecated() << ")"
            << " current request " << request_id << " is older than " << CameraIdToString(last) << "("
            << last.GetVorivuCameraHalIdDeprecated() << ")" << " last request " << last_request_->id;
}

void RequestOrder::AlignStart(uint32_t request_id, Duration exposure_time, SensorDriver& driver) const {
  MutexLock lock(mutex_);
  if (!last_request_.has_value() || !last_request_->frame_time_reference.has_value()) return;
  const auto requests_ahead = static_cast<int32_t>(request_id - last_request_->id);
  const Time now = SensorNow();
  const Duration remaining = *last_request_->frame_time_reference + last_request_->frame_duration * requests_ahead +
                             HeldSince(last_request_->noted) - now;
  if (remaining <= ZeroDuration()) return;
  driver.SetSyncSettings(
      {.stream_on_delay = remaining - driver.GetStreamOnLatency() - exposure_time, .reference_time = now});
}

void RequestOrder::Reset() {
  MutexLock lock(mutex_);
  last_request_.reset();
}

}  // namespace rezaz
