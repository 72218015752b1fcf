// The stabilisers, lens actuators and variable apertures of a device, from the opening of their nodes to the
// registration of their controllers. Used by the device context while it sets the device up.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/device/device.h"

namespace rezaz {

class DeviceContext;
class EepromCalibration;
class ExternalActuatorInterface;
class MultiSensorController;
struct GenericDeviceContextOptions;

// Devices are opened first, and get controllers when the sensors that they follow are known. All steps need the same
// entries in the options.
class LensDevices {
 public:
  // What cannot be opened is logged and left out.
  void Open(const GenericDeviceContextOptions& options);

  // Each uses up its opened devices, and registers their controllers for every camera that has part in them.
  Status CreateOisControllers(const GenericDeviceContextOptions& options, MultiSensorController* sensor_controller,
                              DeviceContext& context);
  Status CreateActuatorControllers(const GenericDeviceContextOptions& options,
                                   const std::shared_ptr<ExternalActuatorInterface>& converter,  // null: the driver's
                                   MultiSensorController* sensor_controller, DeviceContext& context);
  Status CreateAmberlynControllers(const GenericDeviceContextOptions& options, const EepromCalibration& calibration,
                                   DeviceContext& context);

 private:
  // One for each entry of the options; null where none was opened.
  std::vector<std::unique_ptr<Device>> ois_devices_;
  std::vector<std::unique_ptr<Device>> actuator_devices_;
  std::vector<std::unique_ptr<Device>> amberlyn_devices_;
};

}  // namespace rezaz
