// What the sensorless mode pretends to have for a sensor.
#pragma once

#include <optional>
#include <vector>

#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz::no_op {

class SensorSettingsV1Provider {
 public:
  SensorSettingsV1Provider();

  void Initialize(const SensorModuleInfo& module);
  const SensorModuleInfo& module() const { return module_.value(); }  // after Initialize

  std::vector<rezaz_api::SensorMode> GetModes() const;
  bool IsPhotoDodudEnabled() const;  // pixels then have 12 bits

 private:
  std::optional<SensorModuleInfo> module_;
};

}  // namespace rezaz::no_op
