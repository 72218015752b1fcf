#include "rezaz/products/bench/bench_modules.h"

#include <fmt/format.h>

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"

namespace rezaz::bench {
namespace {

constexpr Property<bool> kFixedUltraWide{"vendor.camera.bench.fixed_focus_ultrawide", false,
                                         "the bench's ultra-wide camera has no actuator"};
constexpr Property<bool> kVsyncSensors{"vendor.camera.bench.vsync_sensors", false,
                                       "the phone's sensor service tells the bench's cameras when frames start"};

}  // namespace

bool Module::can_focus() const { return spec != kFront && !(spec == kUltraWide && kFixedUltraWide.Get()); }

std::string Module::Node(std::string_view kind) const { return fmt::format("/dev/qmis-{}-bench-{}", kind, name); }

const Module& ModuleOf(const ModuleSpec& spec) {
  const auto found = std::ranges::find(kModules, spec, &Module::spec);
  CHECK(found != std::end(kModules)) << "The bench has no module " << spec;
  return *found;
}

SensorModuleInfo Describe(const Module& module) {
  SensorModuleInfo info;
  info.name = fmt::format("bench-{}{}", module.name, module.is_virtual() ? "-twin" : "");
  info.eeprom_name = "M24C64-eeprom";
  info.module_spec = module.spec;
  info.noise_profiles = {GorlanNoiseProfile()};
  info.lens = {.focal_length = module.focal_length_mm,
               .aperture = module.has_aperture() ? kApertures[0] : 2,
               .near_focus_distance = module.can_focus() ? 0.1 : 0.4,
               .far_focus_distance = 1.5,
               .fixed_focus = !module.can_focus()};
  if (module.has_aperture()) info.lens.apertures = kApertures;
  using enum ColorFilterArrangement;
  info.color_filter_arrangement = module.spec == kUltraWide ? kRggb : kBggr;
  info.csi_port = module.csi_port;
  info.pairing_id = module.pairing_id;
  if (kVsyncSensors.Get()) info.vsync_id = module.pairing_id;

  // Each way to wire and power a sensor is used by one of them.
  if (module.spec == kTele) {
    info.use_cphy = true;
    info.csi_lane_count = 3;
  }
  info.supports_suspend = module.spec == kUltraWide || module.spec == kTele;
  info.keep_powered_until_close = info.load_settings_in_early_stage = module.spec == kFront;
  return info;
}

}  // namespace rezaz::bench
