// The modes, registers and limits of the Gorlan sensor.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "rezaz/drivers/sensors/common/sensor_product.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

// The module's variant decides on the mode list and the longest exposure.
SensorTables MakeGorlanTables(const SensorModuleInfo& module);

// A sensor with Gorlan's register map, clocks and gains, but with an array and modes of its own.
struct GorlanVariant {
  struct Timing {
    int32_t multiplier = 0;  // 0: none
    int32_t frame_length = 0;
  };

  struct Mode {
    Size size;  // of the output, from the middle of the array
    int32_t binning;
    float max_fps;
    Timing timing;
    Timing alternative = {};  // for a second link rate
  };

  std::string_view name;
  Size pixel_array;
  double pixel_pitch_um = 0;
  Size wide_size;  // 16:9 at full width
  int32_t unbinned_line_length = 0;
  std::span<const Mode> modes;
};
SensorTables MakeGorlanTables(const GorlanVariant& variant, const SensorModuleInfo& module);

NoiseProfile GorlanNoiseProfile();

}  // namespace rezaz
