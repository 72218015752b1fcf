// Reads the EEPROMs of a device's camera modules while the device is set up, and keeps what was found.
#pragma once

#include <memory>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class CalibrationDataController;
class EepromDriver;
struct EepromModuleDescription;
struct GenericDeviceContextOptions;

class EepromCalibration {
 public:
  // Makes a controller for each module. What cannot be opened, powered up or read is logged; only an EEPROM that gets
  // no driver or stays powered is an error.
  Status Read(const GenericDeviceContextOptions& options);

  const absl::flat_hash_map<ModuleSpec, std::shared_ptr<CalibrationDataController>>& controllers() const {
    return calibration_controllers_;
  }

 private:
  Status CreateDrivers(const GenericDeviceContextOptions& options);
  void AddControllers(const EepromModuleDescription& entry, bool simulated);

  absl::flat_hash_map<std::string, std::shared_ptr<EepromDriver>> eeprom_drivers_;  // by node; null: not opened
  absl::flat_hash_map<ModuleSpec, std::shared_ptr<CalibrationDataController>> calibration_controllers_;
};

}  // namespace rezaz
