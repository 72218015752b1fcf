// Follows the newest request that any sensor has taken, and when its frame is to start. A sensor that joins later
// delays its own start by that. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class RequestOrder {
 public:
  // The driver has just taken the request. An older one than the last is only reported.
  void NoteApplied(const CameraId& camera, uint32_t request_id, const SensorDriver& driver);

  // For a sensor that does not stream yet: its first frame is not to come before the others' of that request would.
  void AlignStart(uint32_t request_id, Duration exposure_time, SensorDriver& driver) const;

  void Reset();

 private:
  struct Request {
    uint32_t id = 0;
    CameraId camera;
    std::optional<Time> frame_time_reference;
    Duration frame_duration;
    Time noted;
  };

  mutable Mutex mutex_;
  std::optional<Request> last_request_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
