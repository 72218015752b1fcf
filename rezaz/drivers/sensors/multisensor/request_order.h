// Follows the newest request that each sensor has taken, and when its frame is to start. A sensor that joins later
// delays its own start by that. Thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class RequestOrder {
 public:
  // The driver has just taken the request for that frame of its stream. An older one than the last is only reported.
  void NoteApplied(const CameraId& camera, uint32_t request_id, int64_t sensor_frame_count, const SensorDriver& driver);

  // For a sensor that does not stream yet: its first frame is not to come before the others' of that request would.
  void AlignStart(const CameraId& camera, uint32_t request_id, Duration exposure_time, SensorDriver& driver) const;

  // Again when the front end has let it start, which can take long: by then it is known when the others really began.
  void CorrectStart(const CameraId& camera, uint32_t request_id, SensorDriver& driver) const;

  void Reset();

 private:
  struct Request {
    uint32_t id = 0;
    const SensorDriver* driver = nullptr;  // lives as long as the controller
    std::optional<Time> frame_time_reference;
    Duration frame_duration;
    bool opens_stream = false;  // the next frame of its sensor serves no request
    Time noted;
  };

  // Of the other cameras on the same side, if it is older than that request.
  const Request* FindNewestBefore(const CameraId& camera, uint32_t request_id) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  static void DelayStart(const Request& last, uint32_t request_id, Duration exposure_time, SensorDriver& driver);

  mutable Mutex mutex_;
  std::map<CameraId, Request> last_requests_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
