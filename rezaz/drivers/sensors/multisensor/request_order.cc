#include "rezaz/drivers/sensors/multisensor/request_order.h"

#include "rezaz/api/log/log.h"
#include "rezaz/drivers/sensors/held_since.h"

namespace rezaz {

void RequestOrder::NoteApplied(const CameraId& camera, uint32_t request_id, int64_t sensor_frame_count,
                               const SensorDriver& driver) {
  MutexLock lock(mutex_);
  last_requests_[camera] = {
      request_id, &driver, driver.GetFrameTimeReference(), driver.GetFrameTime(0, false), sensor_frame_count == 1,
      SensorNow()};
  for (const auto& [last, request] : last_requests_) {
    if (request.id <= request_id || last.GetModuleSpec().position != camera.GetModuleSpec().position) continue;
    // No warning: the sensor nodes of a logical camera run side by side, and either may be ahead.
    LOG(INFO) << "out-of-order: " << CameraIdToString(camera) << "(" << camera.GetVorivuCameraHalIdDeprecated() << ")"
              << " current request " << request_id << " is older than " << CameraIdToString(last) << "("
              << last.GetVorivuCameraHalIdDeprecated() << ")" << " last request " << request.id;
  }
}

const RequestOrder::Request* RequestOrder::FindNewestBefore(const CameraId& camera, uint32_t request_id) const {
  const Request* newest = nullptr;
  for (const auto& [other, request] : last_requests_) {
    if (other == camera || other.GetModuleSpec().position != camera.GetModuleSpec().position) continue;
    if (request.id < request_id && (newest == nullptr || request.id > newest->id)) newest = &request;
  }
  return newest;
}

void RequestOrder::AlignStart(const CameraId& camera, uint32_t request_id, Duration exposure_time,
                              SensorDriver& driver) const {
  MutexLock lock(mutex_);
  if (const Request* const last = FindNewestBefore(camera, request_id))
    DelayStart(*last, request_id, exposure_time, driver);
}

void RequestOrder::CorrectStart(const CameraId& camera, uint32_t request_id, SensorDriver& driver) const {
  MutexLock lock(mutex_);
  const Request* const last = FindNewestBefore(camera, request_id);
  // Sensors that start together have been aligned with one another.
  if (last != nullptr && last->driver->IsStreaming())
    DelayStart(*last, request_id, driver.GetSensorProperties().exposure_time, driver);
}

void RequestOrder::DelayStart(const Request& last, uint32_t request_id, Duration exposure_time, SensorDriver& driver) {
  if (!last.frame_time_reference.has_value()) return;
  const auto requests_ahead = static_cast<int32_t>(request_id - last.id);
  const int32_t frames_ahead = requests_ahead + (last.opens_stream && requests_ahead > 1);
  const Time now = SensorNow();
  const Duration remaining =
      *last.frame_time_reference + last.frame_duration * frames_ahead + HeldSince(last.noted) - now;
  if (remaining <= ZeroDuration()) return;
  driver.SetSyncSettings(
      {.stream_on_delay = remaining - driver.GetStreamOnLatency() - exposure_time, .reference_time = now});
}

void RequestOrder::Reset() {
  MutexLock lock(mutex_);
  last_requests_.clear();
}

}  // namespace rezaz
