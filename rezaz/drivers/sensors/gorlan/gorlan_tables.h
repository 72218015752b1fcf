// The modes, registers and limits of the Gorlan sensor.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/imaging_driver/sensor_registers.h"
#include "rezaz/drivers/sensors/common/sensor_product.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

inline constexpr SensorRegisterSetting kGorlanInitSettings[] = {
    {0x0136, 0x18}, {0x0137, 0x93},  // the external clock in MHz, with eight fraction bits
    {0x4348, 0x16}, {0x4350, 0x19}, {0x3045, 0x01}, {0x3058, 0x00}, {0x3044, 0x00},
};

// The module's variant decides on the mode list and the longest exposure.
SensorTables MakeGorlanTables(const SensorModuleInfo& module);

// A sensor that works like Gorlan, but with an array and modes of its own, and perhaps with other registers and gains.
struct GorlanVariant {
  // With the usual registers a mode gives
  //
  //   2,457,600 * multiplier / (line length * frame_length)
  //
  // frames a second, where the line length is unbinned_line_length / binning. SensorRegisters has the clock behind it.
  struct Timing {
    int32_t multiplier = 0;    // of the clock; 0: no such timing
    int32_t frame_length = 0;  // lines, with the blanking: more than the picture has
  };

  struct Mode {
    Size size;        // of the output, from the middle of the active array
    int32_t binning;  // pixels that become one, on each side
    float max_fps;    // what the timing gives
    Timing timing;
    Timing alternative = {};  // for a second link rate
  };

  std::string_view name;
  Size pixel_array;
  double pixel_pitch_um = 0;
  Size wide_size;                    // 16:9 at full width
  int32_t unbinned_line_length = 0;  // pixels, with the blanking
  std::span<const Mode> modes;
  imaging_driver::SensorRegisters registers = {};
  std::span<const SensorRegisterSetting> init_settings = kGorlanInitSettings;
  rezaz_api::Range<double> analog_gain = {1, 16};
  rezaz_api::Range<double> digital_gain = {1, 8};
  bool is_mirrored = false;  // each row is read from its last pixel to its first
};

// Where modes bin, the caller sets `properties.binned_size` to the largest binned picture. The camera then offers only
// those YUV pictures of the front end that are at most half as wide and high.
SensorTables MakeGorlanTables(const GorlanVariant& variant, const SensorModuleInfo& module);

NoiseProfile GorlanNoiseProfile();

}  // namespace rezaz
