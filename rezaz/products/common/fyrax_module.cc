#include "rezaz/products/common/fyrax_module.h"

#include <utility>

#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"
#include "rezaz/products/common/calibration_layout.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

constexpr char kSensorName[] = "GORLAN";
constexpr AddressRange kCalibrationRange = {0, 2081};

struct Place {
  int32_t orientation;  // a code for RotationToDegrees
  uint32_t csi_port;
  const char* sensor_node;
  const char* eeprom_node;
  const char* calibration_name;
  FatpTag serial_number_tag;
};

constexpr Place kRear = {1,
                         0,
                         "/dev/qmis-sensor-gorlan-rear",
                         "/dev/qmis-eeprom-fyrax-rear",
                         "fyrax-gorlan-rear",
                         FatpTag::kRearSerialNumber};
constexpr Place kFront = {3,
                          4,
                          "/dev/qmis-sensor-gorlan-front",
                          "/dev/qmis-eeprom-fyrax-front",
                          "fyrax-gorlan-front",
                          FatpTag::kFrontSerialNumber};

const Place& PlaceOf(CameraPosition position) { return position == CameraPosition::kRear ? kRear : kFront; }

// The modules have a fixed focus and no phase-detection pixels, so the basic blocks are all.
CalibrationDataConfig MakeCalibrationConfig(const ModuleSpec& module) {
  const Place& place = PlaceOf(module.position);
  return MakeBasicCalibrationConfig(place.calibration_name, module, {3280, 2464}, place.serial_number_tag);
}

}  // namespace

SensorModuleInfo DescribeFyraxModule(const ModuleSpec& module) {
  const Place& place = PlaceOf(module.position);
  SensorModuleInfo info;
  info.name = kSensorName;
  info.variant_name = kGorlanFirstVariant;
  info.eeprom_name = "M24C64-eeprom";
  info.module_spec = module;
  info.noise_profiles = {GorlanNoiseProfile()};
  info.lens = {.focal_length = 2.51,
               .aperture = 2.0,
               .near_focus_distance = 0.4,
               .far_focus_distance = 1.5,
               .fixed_focus = true};
  info.orientation = place.orientation;
  info.color_filter_arrangement = ColorFilterArrangement::kBggr;
  info.csi_port = place.csi_port;
  return info;
}

const CalibrationDataConfig* GetFyraxCalibrationConfig(CameraPosition position) {
  static const CalibrationDataConfig rear = MakeCalibrationConfig(kFyraxRear);
  static const CalibrationDataConfig front = MakeCalibrationConfig(kFyraxFront);
  return position == CameraPosition::kRear ? &rear : &front;
}

void AddFyraxModule(const ModuleSpec& module, ProductSetup& setup) {
  const Place& place = PlaceOf(module.position);
  setup.sensor_modules.push_back({place.sensor_node, kSensorName, MakeSensorDriver, DescribeFyraxModule(module)});
  const EepromModuleEntry calibration = {place.calibration_name, module, GetFyraxCalibrationConfig(module.position)};
  setup.eeprom_entries.push_back({place.eeprom_node,
                                  MakeEepromDriver,
                                  {.address_range = kCalibrationRange, .modules = {calibration}},
                                  MakeDeviceKey(module, ModuleDeviceRole::kEeprom)});
}

std::unique_ptr<SensorDriver> MakeSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& description,
                                               const SensorDriverOptions& options, std::optional<uint8_t>) {
  return std::make_unique<GorlanSensorDriver>(std::move(client), description, options);
}

}  // namespace rezaz
