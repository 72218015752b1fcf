// The sensors and EEPROMs of a product: on which device node each is found and how its driver is made.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

class EepromDriver;
class QmisClient;
class SensorDriver;
struct CalibrationDataConfig;

struct AddressRange {
  uint32_t first = 0;
  uint32_t last = 0;  // included
};

inline std::ostream& operator<<(std::ostream& out, const AddressRange& range) {
  return out << "[" << range.first << ", " << range.last << "]";
}

// Under which a part of that module is opened, and counted in the telemetry.
inline ModuleDevice MakeDeviceKey(const ModuleSpec& module, ModuleDeviceRole kind) {
  return {module.position, module.lens_type, kind};
}

// Whether the camera runs without image sensors and EEPROMs, on the kernel's test device.
inline bool IsSensorlessMode() {
  constexpr Property<bool> kSensorlessMode{
      "vendor.camera.debug.sensorless_mode", false,
      "true or a number but 0: the cameras run without sensors and EEPROMs, on the kernel's test device"};
  return kSensorlessMode.Get() || GetIntProperty(kSensorlessMode.name, 0) != 0;
}

// A module whose calibration an EEPROM holds.
struct EepromModuleEntry {
  std::string name;  // of the calibration client
  ModuleSpec module_spec;
  const CalibrationDataConfig* calibration = nullptr;  // in a static table
};

struct EepromOptions {
  AddressRange address_range;
  uint32_t bytes_per_address = 1;
  std::vector<EepromModuleEntry> modules;
};

struct EepromModuleDescription {
  using Factory = std::function<StatusOr<std::unique_ptr<EepromDriver>>(
      std::unique_ptr<QmisClient> client, AddressRange range, uint32_t bytes_per_address)>;

  std::string device_node;
  Factory factory;
  EepromOptions options;
  std::optional<ModuleDevice> device_settings;  // under which the device is opened
};

struct SensorModuleDescription {
  using Factory = std::function<StatusOr<std::unique_ptr<SensorDriver>>(
      std::unique_ptr<QmisClient> client, const SensorModuleInfo& description, const SensorDriverOptions& options,
      std::optional<uint8_t> module_revision)>;

  std::string device_node;
  std::string driver_name;  // no module gives one, and nothing asks for it
  Factory factory;
  SensorModuleInfo description;
};

}  // namespace rezaz
