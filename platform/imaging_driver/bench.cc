#include "platform/imaging_driver/bench.h"

#include "platform/imaging_driver/models/eeprom.h"
#include "platform/imaging_driver/models/flash.h"
#include "platform/imaging_driver/models/lens.h"
#include "platform/imaging_driver/models/sensor.h"

namespace imaging_driver {
namespace {

// All have the same sensor. The scene's picture fills the view of a lens of 4 mm.
constexpr CameraModuleSpec WithBenchSensor(CameraModuleSpec module) {
  module.array_width = 2560;
  module.array_height = 1920;
  module.pixel_pitch_um = 2;
  module.magnification = module.focal_length_um / 4000;
  module.has_actuator = module.faces_rear;
  return module;
}

constexpr CameraModuleSpec kModules[] = {
    WithBenchSensor({.sensor = "sensor-bench-wide",
                     .eeprom = "eeprom-bench-wide",
                     .vsync_id = 2,
                     .link = 0,
                     .focal_length_um = 4000,
                     .black_levels = {70, 66, 64, 60},
                     .phase_detection = PhaseDetection::kDual,
                     .has_aperture = true,
                     .corrects_pixels = true}),
    WithBenchSensor({.sensor = "sensor-bench-ultrawide",
                     .eeprom = "eeprom-bench-ultrawide",
                     .vsync_id = 3,
                     .link = 1,
                     .focal_length_um = 2000,
                     .phase_detection = PhaseDetection::kSparse}),
    WithBenchSensor({.sensor = "sensor-bench-tele",
                     .eeprom = "eeprom-bench-tele",
                     .vsync_id = 4,
                     .link = 2,
                     .focal_length_um = 16000,
                     .phase_detection = PhaseDetection::kQuad}),
    WithBenchSensor({.sensor = "sensor-bench-front",
                     .eeprom = "eeprom-bench-front",
                     .vsync_id = 1,
                     .link = 4,
                     .faces_rear = false,
                     .focal_length_um = 4000}),
};

}  // namespace

std::span<const CameraModuleSpec> BenchModules() { return kModules; }

// A peripheral is named KIND-bench-MODULE and has an id from 64 on.
std::vector<DeviceRow> BenchDeviceRows() {
  using enum DeviceType;
  return {
      {{"sensor-bench-wide", 34, kI2c, {"i2c"}}, MakeModel<SensorModel>},
      {{"sensor-bench-ultrawide", 35, kI2c, {"i2c"}}, MakeModel<SensorModel>},
      {{"sensor-bench-tele", 36, kI2c, {"i2c"}}, MakeModel<SensorModel>},
      {{"sensor-bench-front", 37, kI2c, {"i2c"}}, MakeModel<SensorModel>},
      {{"eeprom-bench-wide", 50, kI2c, {"i2c"}}, MakeModel<EepromModel>},
      {{"eeprom-bench-ultrawide", 51, kI2c, {"i2c"}}, MakeModel<EepromModel>},
      {{"eeprom-bench-tele", 52, kI2c, {"i2c"}}, MakeModel<EepromModel>},
      {{"eeprom-bench-front", 53, kI2c, {"i2c"}}, MakeModel<EepromModel>},
      {{"flash-bench-rear", 64, kBlock, {"registers"}}, MakeModel<FlashModel>},
      {{"actuator-bench-wide", 66, kBlock, {"registers"}}, MakeModel<ActuatorModel>},
      {{"actuator-bench-ultrawide", 67, kBlock, {"registers"}}, MakeModel<ActuatorModel>},
      {{"actuator-bench-tele", 68, kBlock, {"registers"}}, MakeModel<ActuatorModel>},
      {{"ois-bench-wide", 69, kBlock, {"registers"}}, MakeModel<OisModel>},
      {{"ois-bench-tele", 70, kBlock, {"registers"}}, MakeModel<OisModel>},
      {{"aperture-bench-wide", 71, kBlock, {"registers"}}, MakeModel<ApertureModel>},
      {{"ranging-bench-rear", 72, kBlock, {"registers"}}, MakeModel<RangingModel>},
  };
}

std::span<const CameraModuleSpec> ModulesOf(std::string_view device) {
  return device == kBenchDevice ? BenchModules() : ProductModules();
}

}  // namespace imaging_driver
