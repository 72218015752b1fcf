// Makes what every device shares, in steps that the device context of a chip runs in the order in which they stand.
//
// A controller joins with one line in the step that has what it needs:
//   Make<GraphCachedDataController>();
//   if (kRequestTranslator.Get()) Make<RequestTranslator>();
// One that keeps state for a session also gets a row in capture_session_notification.cc.
#pragma once

#include <concepts>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eeprom_calibration.h"
#include "rezaz/controllers/generic_device_context_options.h"
#include "rezaz/controllers/lens_devices.h"
#include "rezaz/controllers/scheduling/scheduling_configuration.h"

namespace rezaz {

class ExternalActuatorInterface;
class MultiSensorController;
class PowerHalController;
class TuningController;
class Z3aParserController;

// After a step has failed the context is good for nothing but to be destroyed.
class GenericDeviceContext : public DeviceContext {
 public:
  GenericDeviceContext();
  ~GenericDeviceContext() override;

  Status CreateSchedulingControllers(const SchedulingCustomizer& adjust = nullptr);

  // Each of the four algorithms comes from the 3A library or, as options and properties say, is a built-in simple one.
  Status Create3aControllers(const GenericDeviceContextOptions& options, std::shared_ptr<Z3aParserController> parser);

  // Probes flash and ranging, opens the lens devices and reads the calibration. What cannot be opened or powered is
  // logged and left out; only an EEPROM that gets no driver or stays powered fails the step.
  Status CreatePeripheralDevices(const GenericDeviceContextOptions& options);

  // One driver for each module, null for a sensor that is missing.
  void RegisterSensorStaticInfo(Span<const SensorModuleDescription> identifiers,
                                Span<const std::unique_ptr<SensorDriver>> sensor_drivers);

  // What belongs to one camera module or to the hardware of the whole device, and the model data.
  Status CreatePerCameraControllers(const GenericDeviceContextOptions& options,
                                    std::shared_ptr<MultiSensorController> multi_sensor_controller);

  // The features that run in software. `tuning_controller` and `detector_source` tell nothing that this class does not
  // know, and no device of this program gives the other two: a collaborator of tone mapping, and whoever is to get the
  // power controller.
  Status CreateCommonSoftwareControllers(
      const GenericDeviceContextOptions& options, std::shared_ptr<TuningController> tuning_controller,
      std::shared_ptr<MultiSensorController> detector_source, std::shared_ptr<Controller> optional_controller = nullptr,
      std::function<void(std::shared_ptr<PowerHalController>)> power_hal_receiver = nullptr);

  std::shared_ptr<TuningController> GetTuningController() const;  // fatal without one; not called yet

 protected:
  // Makes a controller and registers it as what its users look up.
  template <typename Interface, std::derived_from<Interface> Implementation = Interface, typename... Args>
  std::shared_ptr<Implementation> Make(Args&&... args) {
    auto controller = std::make_shared<Implementation>(std::forward<Args>(args)...);
    AddController<Interface>(controller);
    return controller;
  }

  // The controller registered before; null when the device has none.
  template <std::derived_from<Controller> T>
  std::shared_ptr<T> Find() const {
    return GetController<T>().value_or(nullptr);
  }

  // Before the cameras are described, as their colours follow from it.
  Status ShareWhiteBalanceCalibration();

  LensDevices lens_devices_;
  EepromCalibration calibration_;
  std::vector<std::unique_ptr<SensorDriver>> sensor_drivers_;
  absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties> sensor_static_info_;
  std::shared_ptr<ExternalActuatorInterface> external_3a_state_;
  std::shared_ptr<TuningController> tuning_controller_;

 private:
  void CreateSpectralController(const SpectralDriverConfig& config);
  Status CreateDisplayObservers(uint32_t displays_mask);  // none, with the reason logged, when a display does not open
  Status RegisterCalibration(const ModelSpecificDataController& model_data);
  void CreateTuningController(uint32_t device_code);
};

}  // namespace rezaz
