// The drivers behind one camera. A virtual camera has one of its own, which only computes, and shares the one that
// writes with a physical camera.
#pragma once

#include <memory>

#include "rezaz/drivers/sensors/multisensor/sensor_power_share.h"
#include "rezaz/drivers/sensors/multisensor/virtual_pair_state.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

struct CameraSensorDrivers {
  bool is_virtual() const { return sensor_driver != physical_driver; }

  CameraId camera;
  SensorDriver* sensor_driver = nullptr;
  CameraId physical_camera;                 // the camera itself, unless it is virtual
  SensorDriver* physical_driver = nullptr;  // the camera's own, unless it is virtual

  std::shared_ptr<SensorPowerCounts> power_counts;  // of the physical sensor
  std::shared_ptr<VirtualPairState> virtual_pair;   // null unless the sensor serves two cameras
};

}  // namespace rezaz
