// How a kind of image sensor is programmed, for its model and its driver. The defaults are the Gorlan sensor's.
#pragma once

#include <cstdint>

namespace imaging_driver {

// For a control that a sensor lacks. It reads 0, and a clock divider 1.
inline constexpr uint32_t kNoRegister = 1 << 24;

struct GainRule {
  float m0, m1, c0, c1;  // gain = (m0 x code + c0) / (m1 x code + c1)

  float GainOf(int code) const { return (m0 * code + c0) / (m1 * code + c1); }
};

struct SensorRegisters {
  // Of one byte.
  uint32_t frame_count = 0x0005;
  uint32_t mode_select = 0x0100;  // 1: streaming
  uint32_t orientation = 0x0101;  // 1: mirrored, each row is read from its last pixel to its first
  uint32_t group_hold = 0x0104;
  uint32_t temperature = 0x013A;  // signed, in degrees
  uint32_t pixel_clock_divider = 0x0301;
  uint32_t system_clock_divider = 0x0303;
  uint32_t pre_divider = 0x0305;
  uint32_t test_pattern = 0x0601;
  uint32_t long_exposure_shift = 0x3100;  // multiplies exposure and frame length by 2 to this power, up to 7
  uint32_t double_density = 0x3200;       // 1: the array shows the central half of its view
  uint32_t frames_per_request = 0x3201;   // less one: of so many frames only the first is sent

  // Without an effect on the model.
  uint32_t binning = 0x0900;
  uint32_t binning_type = 0x0901;
  uint32_t lane_mode = 0x0114;
  uint32_t temperature_control = 0x0138;

  // Of two bytes, the high one first.
  uint32_t data_format = 0x0112;
  uint32_t sensor_id = 0x0016;
  uint32_t coarse_integration = 0x0202;
  uint32_t analog_gain = 0x0204;
  uint32_t digital_gain = 0x020E;
  uint32_t multiplier = 0x0306;
  uint32_t frame_length = 0x0340;
  uint32_t line_length = 0x0342;
  uint32_t first_column = 0x0344;
  uint32_t first_row = 0x0346;
  uint32_t last_column = 0x0348;
  uint32_t last_row = 0x034A;
  uint32_t output_width = 0x034C;
  uint32_t output_height = 0x034E;
  uint32_t solid_color[4] = {0x0606, 0x0608, 0x0604, 0x0602};  // B, Gb, Gr, R

  uint32_t id = 0x0355;  // what sensor_id reads
  GainRule analog = {0, -1, 1024, 1024};
  GainRule digital = {1, 0, 0, 256};  // a gain of 0 counts as 1

  // pixel rate = external clock x multiplier / the three dividers x pixels for each clock
  double external_clock_hz = 24.576e6;
  int pixels_per_clock = 2;
};

}  // namespace imaging_driver
