// One context's share in the power of a sensor, which it may have in common with the other camera of a virtual pair.
// The sensor is on while any share is powered up, and suspended when the last that was resumed suspends it.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

struct CameraSensorDrivers;

// One for each sensor.
struct SensorPowerCounts {
  Mutex mutex;  // held while the driver's power changes
  uint32_t power_up_count ABSL_GUARDED_BY(mutex) = 0;
  uint32_t resume_count ABSL_GUARDED_BY(mutex) = 0;
};

// Thread-safe. Each operation does nothing where the share is in that state already.
class SensorPowerShare {
 public:
  // Unless `suspends`, the sensor is never suspended through this share.
  SensorPowerShare(const CameraSensorDrivers& drivers, bool suspends);

  Status PowerUp();    // a failure leaves the sensor off
  Status PowerDown();  // the share is given up also when it fails

  // Gives the share up but leaves the sensor on, without a mode, for the next context or the end of the session.
  // After a failure the share is still held.
  Status LeavePowered();

  Status DeviceSuspend();
  Status DeviceResume(bool skip_settings);  // after a failure the next call tries again

 private:
  Status Resume(bool skip_settings) ABSL_EXCLUSIVE_LOCKS_REQUIRED(counts_.mutex);
  void GiveUp() ABSL_EXCLUSIVE_LOCKS_REQUIRED(counts_.mutex);

  const CameraSensorDrivers& drivers_;
  const bool suspends_;
  SensorPowerCounts& counts_;
  bool powered_up_ ABSL_GUARDED_BY(counts_.mutex) = false;
  bool device_resumed_ ABSL_GUARDED_BY(counts_.mutex) = false;
};

}  // namespace rezaz
