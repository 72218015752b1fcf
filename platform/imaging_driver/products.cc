#include "platform/imaging_driver/products.h"

#include <algorithm>
#include <iterator>

#include "platform/imaging_driver/device_table.h"
#include "platform/imaging_driver/models/flash.h"
#include "platform/imaging_driver/models/lens.h"

namespace imaging_driver {
namespace {

constexpr CameraModuleSpec kTabletModules[] = {
    {.sensor = "sensor-gorlan-rear", .eeprom = "eeprom-fyrax-rear", .link = 0},
    {.sensor = "sensor-gorlan-front", .eeprom = "eeprom-fyrax-front", .link = 4, .faces_rear = false},
};

// The ultra-wide has another. The scene's picture fills the view of a lens of 4 mm.
constexpr CameraModuleSpec WithBenchSensor(CameraModuleSpec module) {
  module.array_width = 2560;
  module.array_height = 1920;
  module.pixel_pitch_um = 2;
  module.magnification = module.focal_length_um / 4000;
  module.closest_diopters = module.faces_rear ? 10 : 0;
  return module;
}

constexpr CameraModuleSpec kBenchModules[] = {
    WithBenchSensor({.sensor = "sensor-bench-wide",
                     .eeprom = "eeprom-bench-wide",
                     .vsync_id = 2,
                     .link = 0,
                     .focal_length_um = 4000,
                     .black_levels = {70, 66, 64, 60},
                     .phase_detection = PhaseDetection::kDual,
                     .has_aperture = true,
                     .corrects_pixels = true}),
    {.sensor = "sensor-bench-ultrawide",
     .eeprom = "eeprom-bench-ultrawide",
     .vsync_id = 3,
     .link = 1,
     .array_width = 2048,
     .array_height = 1536,
     .pixel_pitch_um = 2,
     .bayer_order = kRggb,
     .focal_length_um = 1600,
     .magnification = 0.5f,
     .phase_detection = PhaseDetection::kSparse,
     .closest_diopters = 10},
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

constexpr Peripheral kBenchPeripherals[] = {
    {"flash-bench-rear", MakeModel<FlashModel>},
    {"actuator-bench-wide", MakeModel<ActuatorModel>},
    {"actuator-bench-ultrawide", MakeModel<ActuatorModel>},
    {"actuator-bench-tele", MakeModel<ActuatorModel>},
    {"ois-bench-wide", MakeModel<OisModel>},
    {"ois-bench-tele", MakeModel<OisModel>},
    {"aperture-bench-wide", MakeModel<ApertureModel>},
    {"ranging-bench-rear", MakeModel<RangingModel>},
};

constexpr ProductHardware kProducts[] = {
    {"vistelpro", kTabletModules},
    {"bench", kBenchModules, kBenchPeripherals},
};

}  // namespace

const ProductHardware* FindProductHardware(std::string_view name) {
  const auto* const found = std::ranges::find(kProducts, name, &ProductHardware::name);
  return found == std::end(kProducts) ? nullptr : found;
}

}  // namespace imaging_driver
