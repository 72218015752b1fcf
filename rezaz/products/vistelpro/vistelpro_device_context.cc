#include "rezaz/products/vistelpro/vistelpro_device_context.h"

#include <limits>
#include <utility>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"
#include "rezaz/drivers/spectral/spectral_driver_config.h"
#include "rezaz/products/vistelpro/calibration_configs.h"
#include "rezaz/products/vistelpro/camera_modules.h"
#include "rezaz/products/vistelpro/model_specific_data_controller.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/utils/display_state_reader/display_state_reader.h"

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

// All four channels alike. At gain g, ISO 100 g, a signal of s in 959 codes varies by 0.05 s g + g².
NoiseProfile SensorNoise() {
  constexpr double kCodesAtUnitIso = 959 * 100;
  constexpr double kChannel[] = {0.05 / kCodesAtUnitIso, 0, 1 / (kCodesAtUnitIso * kCodesAtUnitIso), 0};
  NoiseProfile profile{.iso_max = std::numeric_limits<int32_t>::max()};
  for (size_t i = 0; i < profile.coefficients.size(); ++i) profile.coefficients[i] = kChannel[i % std::size(kChannel)];
  return profile;
}

SensorModuleInfo Describe(const CameraModule& module) {
  SensorModuleInfo info;
  info.name = kSensorName;
  info.variant_name = kGorlanFirstVariant;
  info.eeprom_name = "M24C64-eeprom";
  info.module_spec = module.spec;
  info.noise_profiles = {SensorNoise()};
  info.lens = vistelpro::kLens;
  info.orientation = module.orientation;
  info.color_filter_arrangement = vistelpro::kColorFilterArrangement;
  info.csi_port = module.csi_port;
  return info;
}

SpectralDriverConfig RearSpectralSensor() {
  constexpr char kName[] = "spectral-rear";
  constexpr uint32_t kClear = 0b1;
  constexpr uint32_t kColours = 0b1110;
  constexpr uint32_t kFlickerChannel = 0b1'0000;
  return {
      .flicker_sampling_window_ms = 1000,
      .enable_ambient_and_torch = true,
      .ambient_settings = {{CameraPosition::kRear, {.sensor_name = kName, .channel_mask = kClear | kColours}}},
      .flicker_settings = {{CameraPosition::kRear,
                            {.sensor_name = kName, .channel_mask = kFlickerChannel, .fallback_channel_mask = kClear}}}};
}

// What the tablet has and wants, for any of the steps.
template <typename Options>
Options ProductOptions(const RealDeviceFactory& device_opener) {
  Options options;
  options.device_name = kDeviceName;
  options.device_opener = &device_opener;
  for (const CameraModule& module : kModules) {
    options.sensor_modules.push_back({module.sensor_node, kSensorName, MakeSensorDriver, Describe(module)});
    const EepromModuleEntry calibration = {module.calibration_name, module.spec,
                                           GetVistelProCalibrationConfig(module.spec.position)};
    options.eeprom_entries.push_back({module.eeprom_node,
                                      MakeEepromDriver,
                                      {.address_range = kCalibrationRange, .modules = {calibration}},
                                      MakeDeviceKey(module.spec, ModuleDeviceRole::kEeprom)});
  }
  options.vqp_enabled_default = true;
  options.flicker_processing_default = true;
  options.tuning_device_code = VistelProDeviceContext::kDeviceIdentifier;
  options.has_eis = true;
  options.has_rectiface = true;
  options.ilk_enabled = true;
  options.fusion_zoom_range = {2.5f, 4.7f};
  options.blur_refinement_setting = false;
  options.display_brightness_default = true;
  options.display_reader_config = kDisplayTypePrimary;
  options.spectral_present = true;
  options.spectral_settings = std::make_shared<SpectralDriverConfig>(RearSpectralSensor());
  return options;
}

}  // namespace

bool VistelProDeviceContext::SupportsDevice(std::string_view device_name) { return device_name == kDeviceName; }

StatusOr<std::unique_ptr<DeviceContext>> VistelProDeviceContext::Create(const RealDeviceFactory& device_opener) {
  auto context = std::make_unique<VistelProDeviceContext>();
  RETURN_IF_ERROR(
      context->CreateDpmController({.device_opener = &device_opener, .allow_in_flight_clock_update = true}));
  RETURN_IF_ERROR(context->CreateSchedulingControllers([](SchedulingConfiguration* configuration) {
    configuration->scheduling_flags.require_push_to_queue_mode_wake_thread_tnr_align_node = true;
  }));
  auto options = ProductOptions<RuzControllerOptions>(device_opener);
  RETURN_IF_ERROR(context->CreateZ3aControllers(options));
  RETURN_IF_ERROR(context->CreateBlockDrivers(ProductOptions<BlockDriverOptions>(device_opener)));

  const auto exposure = context->Find<AutoExposureController>();
  const auto focus = context->Find<AutoFocusController>();
  const auto white_balance = context->Find<AutoWhiteBalanceController>();
  CHECK(exposure != nullptr && focus != nullptr && white_balance != nullptr);
  options.model_data_controller =
      std::make_shared<VistelProModelSpecificDataController>(context->sensor_static_info_, exposure.get(), focus.get(),
                                                             white_balance.get(), context->calibration_controllers_);
  options.multicam_flag = true;
  options.power_throttle_kind = kGenericPowerThrottle;
  RETURN_IF_ERROR(context->CreateControllers(options));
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
