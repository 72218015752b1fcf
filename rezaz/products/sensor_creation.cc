#include "rezaz/products/sensor_creation.h"

#include <fcntl.h>

#include <utility>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/drivers/sensors/noop/no_op_sensor_driver.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/utils/telemetry/qmis_quor_client.h"

namespace rezaz {
namespace {

constexpr Property<bool> kUseIspTimestamp{
    "vendor.camera.debug.use_isp_timestamp", false,
    "frames have the front end's timestamps, where the product can; unset: as the product has it"};

StatusOr<std::unique_ptr<SensorDriver>> CreateSensorDriver(const RealDeviceFactory& device_opener,
                                                           const SensorModuleDescription& module,
                                                           const SensorDriverOptions& options,
                                                           const CalibrationControllers& calibration) {
  const ModuleSpec& spec = module.description.module_spec;
  auto device = device_opener.Open(module.device_node, O_RDWR, MakeDeviceKey(spec, ModuleDeviceRole::kSensor));
  if (!device.ok()) {
    LOG(WARNING) << "Failed to create sensor device, " << device.status();
    return std::unique_ptr<SensorDriver>();
  }
  ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(*std::move(device)));
  const auto found = calibration.find(spec);
  const bool calibrated = found != calibration.end() && found->second != nullptr;
  return module.factory(std::move(client), module.description, options,
                        calibrated ? found->second->GetModuleRevision() : std::nullopt);
}

}  // namespace

StatusOr<std::vector<std::unique_ptr<SensorDriver>>> CreateSensorDrivers(const RealDeviceFactory& device_opener,
                                                                         Span<const SensorModuleDescription> modules,
                                                                         const SensorCreationOptions& options,
                                                                         const CalibrationControllers& calibration) {
  const std::vector<SensorModuleDescription> target_identifiers =
      IsSensorlessMode() ? RegisterNoOpSensorFactory(modules) : std::vector(modules.begin(), modules.end());
  if (options.sensor_events) {
    CHECK_EQ(options.sensor_events->size(), target_identifiers.size())
        << "The number of events should be the same as the number of sensors";
  }
  SensorDriverOptions driver_options = options.driver_options;
  if (!driver_options.vsync_reader_factory) driver_options.vsync_reader_factory = CreateBinderSensorVsyncReader;
  driver_options.use_isp_timestamp =
      options.isp_timestamp_default && kUseIspTimestamp.Find().value_or(*options.isp_timestamp_default);

  std::vector<std::unique_ptr<SensorDriver>> drivers;
  for (const SensorModuleDescription& module : target_identifiers) {
    if (options.sensor_events) static_cast<SensorEvents&>(driver_options) = (*options.sensor_events)[drivers.size()];
    ASSIGN_OR_RETURN(auto driver, CreateSensorDriver(device_opener, module, driver_options, calibration),
                     module.device_node);
    drivers.push_back(std::move(driver));
  }
  return drivers;
}

StatusOr<SensorDrivers> MapSensorDriversToCameraIds(const ModelSpecificDataController& model_data,
                                                    Span<const SensorModuleDescription> identifiers,
                                                    Span<std::unique_ptr<SensorDriver>> sensor_drivers) {
  CHECK_EQ(identifiers.size(), sensor_drivers.size())
      << "The number of sensor drivers should be the same as the number of identifiers";
  SensorDrivers by_camera;
  for (size_t i = 0; i < identifiers.size(); ++i) {
    if (sensor_drivers[i] == nullptr) continue;
    ASSIGN_OR_RETURN(const CameraId camera,
                     model_data.GetCameraIdFromModuleSpec(identifiers[i].description.module_spec));
    by_camera.try_emplace(camera, std::move(sensor_drivers[i]));
  }
  return by_camera;
}

Status ApplyBaseIsoToSensorDrivers(AutoExposureController& auto_exposure, const SensorDrivers& drivers) {
  for (const auto& [camera, driver] : drivers) {
    const AeCharacteristics ae = auto_exposure.GetDefaultStatsConfig(GetDescriptorModuleSpec(driver->GetModuleInfo()));
    if (ae.physical_camera) driver->SetBaseIso(ae.physical_camera->base_iso);
  }
  return OkStatus();
}

}  // namespace rezaz
