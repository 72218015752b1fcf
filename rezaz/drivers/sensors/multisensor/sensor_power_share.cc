/*
 * Holds one camera's share in the power of a sensor that several cameras may use. The counts are
 * common to them and guarded by their own mutex, while `powered_up_` and `device_resumed_` tell
 * whether this camera is in the counts, so that repeated calls do not count twice. DeviceSuspend
 * and PowerDown reach the physical driver only for the last camera counted.
 */
#include "rezaz/drivers/sensors/multisensor/sensor_power_share.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/sensors/multisensor/camera_sensor_drivers.h"
#include "rezaz/drivers/sensors/multisensor/first_failure.h"

namespace rezaz {

SensorPowerShare::SensorPowerShare(const CameraSensorDrivers& drivers, bool suspends)
    : drivers_(drivers), suspends_(suspends), counts_(*drivers.power_counts) {}

Status SensorPowerShare::PowerUp() {
  MutexLock lock(counts_.mutex);
  if (powered_up_) return OkStatus();
  SensorDriver& sensor = *drivers_.physical_driver;
  if (Status status = sensor.PowerUp(/*non_blocking=*/false, /*load_settings_in_early_stage=*/false); !status.ok()) {
    if (const Status down = sensor.PowerDown(/*reset_mode=*/false); !down.ok()) {
      LOG(ERROR) << CameraIdToString(drivers_.camera) << " Failed to power down after power up failed: " << down;
    }
    return status;
  }
  ++counts_.power_up_count;
  ++counts_.resume_count;
  powered_up_ = device_resumed_ = true;
  return OkStatus();
}

Status SensorPowerShare::PowerDown() {
  MutexLock lock(counts_.mutex);
  if (!powered_up_) return OkStatus();
  Status status;
  if (counts_.power_up_count == 1) {
    // The device may be suspended, so it is resumed first. Both calls run, in this order, even if
    // the first fails, as the list is evaluated before FirstFailure sees it.
    status = FirstFailure({Resume(/*skip_settings=*/true), drivers_.physical_driver->PowerDown(/*reset_mode=*/false)});
    if (drivers_.virtual_pair != nullptr) drivers_.virtual_pair->ResetSetModeDone(drivers_.camera);
  }
  if (drivers_.is_virtual()) status = FirstFailure({status, drivers_.sensor_driver->PowerDown(/*reset_mode=*/true)});
  // Also after a failure: the share is gone either way, and a second call does nothing.
  GiveUp();
  return status;
}

Status SensorPowerShare::LeavePowered() {
  MutexLock lock(counts_.mutex);
  if (!powered_up_) return OkStatus();
  // Unlike in PowerDown, a failure returns before GiveUp, so the camera keeps its share.
  RETURN_IF_ERROR(Resume(/*skip_settings=*/true));
  RETURN_IF_ERROR(drivers_.physical_driver->SetSyncMode(rezaz_api::CameraSyncMode::kNoSync));
  RETURN_IF_ERROR(drivers_.physical_driver->ResetSensorMode());
  if (drivers_.is_virtual()) RETURN_IF_ERROR(drivers_.sensor_driver->ResetSensorMode());
  if (drivers_.virtual_pair != nullptr) drivers_.virtual_pair->ResetSetModeDone(drivers_.camera);
  GiveUp();
  return OkStatus();
}

void SensorPowerShare::GiveUp() {
  // A camera that is suspended has already left this count and must not lower it twice.
  if (std::exchange(device_resumed_, false)) --counts_.resume_count;
  --counts_.power_up_count;
  powered_up_ = false;
}

Status SensorPowerShare::DeviceSuspend() {
  if (!suspends_) return OkStatus();
  MutexLock lock(counts_.mutex);
  if (!device_resumed_) return OkStatus();
  // With two cameras resumed, the first call only lowers the count from 2 to 1 and the second
  // suspends the device. If that fails, the counts stay and a later call tries again.
  if (counts_.resume_count == 1) RETURN_IF_ERROR(drivers_.physical_driver->Suspend());
  --counts_.resume_count;
  device_resumed_ = false;
  return OkStatus();
}

Status SensorPowerShare::DeviceResume(bool skip_settings) {
  if (!suspends_) return OkStatus();
  MutexLock lock(counts_.mutex);
  return Resume(skip_settings);
}

// Callers hold the mutex of the counts.
Status SensorPowerShare::Resume(bool skip_settings) {
  if (!powered_up_ || device_resumed_) return OkStatus();
  RETURN_IF_ERROR(drivers_.physical_driver->Resume(skip_settings));  // the next frame tries again
  device_resumed_ = true;
  ++counts_.resume_count;
  return OkStatus();
}

}  // namespace rezaz
