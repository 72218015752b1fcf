// The focus block: the actuator's codes for infinity and macro in three postures of the module.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

// The temperatures at which the codes were measured: unsigned values of `bytes_size` bytes, over `divisor`, plus
// `addend`.
struct RecordedTemperatureLayout {
  int32_t divisor = 1;
  int32_t addend = 0;
  uint32_t bytes_size = 0;  // at most 4
  std::optional<uint32_t> infinity_up_byte_offset;
  std::optional<uint32_t> infinity_forward_byte_offset;
  std::optional<uint32_t> infinity_down_byte_offset;
  std::optional<uint32_t> macro_up_byte_offset;
  std::optional<uint32_t> macro_forward_byte_offset;
  std::optional<uint32_t> macro_down_byte_offset;
  uint32_t checksum_offset = 0;  // of the six bytes before it; below 6: none
};

struct FocusCalibrationLayout {
  int32_t infinity_up_offset = 0;  // the block's first byte; 0: its checksum is not checked
  int32_t macro_up_offset = 0;
  int32_t infinity_forward_offset = 0;
  int32_t macro_forward_offset = 0;
  int32_t infinity_down_offset = 0;
  int32_t macro_down_offset = 0;
  std::optional<uint32_t> checksum_offset;
  int32_t af_sensitivity_offset = 0;
  std::optional<RecordedTemperatureLayout> image_sensor_temperature;
  std::optional<RecordedTemperatureLayout> actuator_temperature;
  std::array<uint16_t, 2> fit1_dac_to_um_offsets = {};  // all ten 0: there is no fit
  std::array<uint32_t, 4> fit3_dac_to_um_offsets = {};
  std::array<uint32_t, 4> fit3_um_to_dac_offsets = {};
  std::optional<int32_t> golden_af_sensitivity;  // used in place of the stored one
};

// The working range is that of the first posture that was programmed: forward, up, down.
StatusOr<AutoFocusCalibration> ParseFocusCalibration(const FocusCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
