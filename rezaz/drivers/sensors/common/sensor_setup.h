// What all parts of one sensor's driver know: the product, the module that it sits in, and the options.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/drivers/sensors/common/sensor_debug_options.h"
#include "rezaz/drivers/sensors/common/sensor_product.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

struct SensorSetup {
  SensorSetup(std::unique_ptr<SensorProduct> sensor_product, SensorModuleInfo module_info,
              SensorDriverOptions driver_options)
      : product(std::move(sensor_product)),
        module(std::move(module_info)),
        options(std::move(driver_options)),
        debug(options.enable_async_resume) {}

  bool IsVirtualCamera() const { return module.module_spec.instance == SensorInstance::kVirtual; }

  // A trace section: the text and the sensor's name.
  PerfTrace Step(std::string_view text) const {
    return PerfTrace(0, [&] { return StrCat(text, name); });
  }

  rezaz_api::SensorStaticProperties WithModesAndWiring(rezaz_api::SensorStaticProperties sensor) const {
    for (const rezaz_api::SensorMode& mode : modes) {
      sensor.pictures.push_back({mode.output.image.size, mode.frame_rate_range.max});
    }
    sensor.csi_port = module.csi_port;
    sensor.csi_lane_count = module.csi_lane_count;
    sensor.use_cphy = module.use_cphy;
    return sensor;
  }

  const std::unique_ptr<SensorProduct> product;
  const std::span<const rezaz_api::SensorMode> modes = product->GetModes();
  const SensorControlRegisters& registers = product->GetControlRegisters();
  const SensorModuleInfo module;
  const rezaz_api::SensorStaticProperties properties = WithModesAndWiring(product->GetProperties());
  const std::string& name = properties.name;  // the first word of every message
  const SensorDriverOptions options;
  SensorDebugOptions debug;

  // Set before other threads use the driver.
  std::function<void()> setmode_callback;
  std::function<void()> powerup_callback;
  std::function<void()> powerdown_callback;

  std::atomic<CpaHandle> performance_analyzer = CpaHandle();
};

}  // namespace rezaz
