// The camera modules of the bench. All have the same sensor but the ultra-wide: most phones have unlike ones, too.
#pragma once

#include <string>
#include <string_view>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/drivers/flash/led_flash_driver.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz::bench {

inline constexpr ModuleSpec kLogicalRear = {.lens_type = LensType::kMultiFov};
inline constexpr ModuleSpec kFront = {.position = CameraPosition::kFront};
inline constexpr ModuleSpec kWide = {.lens_type = LensType::kNormal};
inline constexpr ModuleSpec kUltraWide = {.lens_type = LensType::kWide};
inline constexpr ModuleSpec kTele = {.lens_type = LensType::kTele};
// The central half of the wide's view at twice the density, from the wide's sensor and with its peripherals.
inline constexpr ModuleSpec kTwin = {
    .instance = SensorInstance::kVirtual,
    .capability = {.default_mode = false, .in_sensor_hdr = false, .remosaic = true, .max_resolution = true}};

inline constexpr Size kPixelArray = {2560, 1920};
inline constexpr Size kBinnedArray = {1280, 960};
inline constexpr Size kUltraWideArray = {2048, 1536};      // never binned
inline constexpr float kApertures[] = {1.7F, 2.8F, 4.0F};  // f-numbers of the wide and its twin

// All rear cameras share it.
inline constexpr FlashLed kFlash = {.spec = {.min_torch_current = 10,
                                             .max_torch_current = 200,
                                             .min_strobe_current = 100,
                                             .max_strobe_current = 1000,
                                             .torch_current_limit = 200,
                                             .covered_lens_torch_current_limit = 50,
                                             .max_flash_level = 20,
                                             .max_vendor_level = 19},
                                    .default_torch_current = 100,
                                    .default_strobe_current = 200};

struct Module {
  ModuleSpec spec;
  std::string_view name;  // the end of its nodes' names
  uint32_t pairing_id;    // the number of the camera whose sensor it is
  uint32_t csi_port;
  double focal_length_mm;
  float most_zoom;

  bool is_virtual() const { return spec.instance == SensorInstance::kVirtual; }
  bool can_focus() const;
  bool has_ois() const { return spec != kFront && spec != kUltraWide; }
  bool has_aperture() const { return spec.RealCounterpart() == kWide; }  // or else its f-number is fixed
  // Of one of its parts: "sensor" gives "/dev/qmis-sensor-bench-wide".
  std::string Node(std::string_view kind) const;
};

// In the order of their cameras' numbers, from 1.
inline constexpr Module kModules[] = {
    {kFront, "front", 1, 4, 4, 4}, {kWide, "wide", 2, 0, 4, 16}, {kUltraWide, "ultrawide", 3, 1, 1.6, 32},
    {kTele, "tele", 4, 2, 16, 4},  {kTwin, "wide", 2, 0, 4, 8},
};

// Fatal for a spec that is none of theirs.
const Module& ModuleOf(const ModuleSpec& spec);

// For its sensor's driver and its characteristics.
SensorModuleInfo Describe(const Module& module);

}  // namespace rezaz::bench
