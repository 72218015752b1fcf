// The sensorless mode: a driver that writes nothing and takes its frames from the kernel's test device, so that the
// whole camera runs on a device without image sensors.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "rezaz/drivers/sensors/common/sensor_generic_driver.h"
#include "rezaz/drivers/sensors/module_descriptions.h"

namespace rezaz {

class NoOpSensor : public SensorGenericDriver {
 public:
  NoOpSensor(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module, const SensorDriverOptions& options);
};

// The same modules, each with a NoOpSensor on the test device.
std::vector<SensorModuleDescription> RegisterNoOpSensorFactory(std::span<const SensorModuleDescription> modules);

}  // namespace rezaz
