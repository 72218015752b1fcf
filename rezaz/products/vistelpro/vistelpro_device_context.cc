#include "rezaz/products/vistelpro/vistelpro_device_context.h"

#include <utility>

#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"
#include "rezaz/products/vistelpro/calibration_configs.h"
#include "rezaz/products/vistelpro/camera_modules.h"
#include "rezaz/products/vistelpro/model_specific_data_controller.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

constexpr char kDeviceName[] = "vistelpro";
constexpr char kSensorName[] = "GORLAN";
constexpr AddressRange kCalibrationRange = {0, 2081};
constexpr int32_t kGenericPowerThrottle = 2;

struct CameraModule {
  ModuleSpec spec;
  int32_t orientation;
  uint32_t csi_port;
  const char* sensor_node;
  const char* eeprom_node;
  const char* calibration_name;
};

constexpr CameraModule kModules[] = {
    {vistelpro::kRearModule, vistelpro::kRearOrientation, 0, "/dev/qmis-sensor-gorlan-rear",
     "/dev/qmis-eeprom-fyrax-rear", "fyrax-gorlan-rear"},
    {vistelpro::kFrontModule, vistelpro::kFrontOrientation, 4, "/dev/qmis-sensor-gorlan-front",
     "/dev/qmis-eeprom-fyrax-front", "fyrax-gorlan-front"},
};

SensorModuleInfo Describe(const CameraModule& module) {
  SensorModuleInfo info;
  info.name = kSensorName;
  info.variant_name = kGorlanFirstVariant;
  info.eeprom_name = "M24C64-eeprom";
  info.module_spec = module.spec;
  info.noise_profiles = {GorlanNoiseProfile()};
  info.lens = vistelpro::kLens;
  info.orientation = module.orientation;
  info.color_filter_arrangement = vistelpro::kColorFilterArrangement;
  info.csi_port = module.csi_port;
  return info;
}

ProductSetup TabletSetup() {
  ProductSetup options = CommonProductSetup();
  options.device_name = kDeviceName;
  for (const CameraModule& module : kModules) {
    options.sensor_modules.push_back({module.sensor_node, kSensorName, MakeSensorDriver, Describe(module)});
    const EepromModuleEntry calibration = {module.calibration_name, module.spec,
                                           GetVistelProCalibrationConfig(module.spec.position)};
    options.eeprom_entries.push_back({module.eeprom_node,
                                      MakeEepromDriver,
                                      {.address_range = kCalibrationRange, .modules = {calibration}},
                                      MakeDeviceKey(module.spec, ModuleDeviceRole::kEeprom)});
  }
  options.tuning_device_code = VistelProDeviceContext::kDeviceIdentifier;
  options.dpm.allow_in_flight_clock_update = true;
  options.power_throttle_kind = kGenericPowerThrottle;
  options.make_model_data = [](const ModelDataSources& sources) {
    return std::make_shared<VistelProModelSpecificDataController>(sources.sensor_properties, sources.auto_exposure,
                                                                  sources.auto_focus, sources.auto_white_balance,
                                                                  sources.calibration);
  };
  return options;
}

}  // namespace

bool VistelProDeviceContext::SupportsDevice(std::string_view device_name) { return device_name == kDeviceName; }

StatusOr<std::unique_ptr<DeviceContext>> VistelProDeviceContext::Create(const RealDeviceFactory& device_opener) {
  auto context = std::make_unique<VistelProDeviceContext>();
  RETURN_IF_ERROR(context->Build(TabletSetup(), device_opener));
  return std::unique_ptr<DeviceContext>(std::move(context));
}

std::vector<SensorModuleInfo> VistelProDeviceContext::GetSensorStaticDescriptions() {
  std::vector<SensorModuleInfo> descriptions;
  for (const CameraModule& module : kModules) descriptions.push_back(Describe(module));
  return descriptions;
}

std::unique_ptr<SensorDriver> MakeSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& description,
                                               const SensorDriverOptions& options, std::optional<uint8_t>) {
  return std::make_unique<GorlanSensorDriver>(std::move(client), description, options);
}

}  // namespace rezaz
