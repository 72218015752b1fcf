// Where a sensor has its controls. A default-constructed table defines no register.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/sensor/sensor_mode.h"

namespace rezaz {

using rezaz_api::SensorRegisterSetting;
using rezaz_api::SensorRegisterSettings;

// In place of an address: what would be written is waited instead, in microseconds.
inline constexpr uint64_t kNoRegister = ~uint64_t{0};

// A value of 16 bits. Sensors with registers of that width have it whole at `high`.
struct WideRegister {
  uint64_t high = kNoRegister;
  uint64_t low = kNoRegister;

  bool exists() const { return high != kNoRegister; }
};

constexpr WideRegister WideRegisterAt(uint64_t address) { return {address, address + 1}; }

struct ExposureRegisters {
  WideRegister analog_gain;
  WideRegister digital_gain;
  WideRegister coarse_integration;
  WideRegister frame_length;  // not of the exposures of a staggered frame, which share one
};

struct WhiteBalanceRegisters {
  uint64_t green = kNoRegister;
  uint64_t red = kNoRegister;
  uint64_t blue = kNoRegister;
  std::optional<uint64_t> second_green;
  int32_t base_gain_factor = 0;  // the code of gain 1
};

struct SensorControlRegisters {
  struct TimedSettings {
    SensorRegisterSettings settings;
    Duration settle_time;
  };
  struct PdSelection {
    uint8_t type = 0;
    SensorRegisterSettings settings;
  };

  int32_t register_bits = 8;  // 8 or 16
  bool supports_burst = false;
  uint64_t burst_data = kNoRegister;  // consecutive writes to it may go as one
  WideRegister sensor_id;

  // Power and streaming.
  std::optional<TimedSettings> software_reset;
  std::optional<TimedSettings> tnp;
  std::optional<uint64_t> fast_standby_mode;
  SensorRegisterSettings start_settings;
  SensorRegisterSettings stop_settings;
  SensorRegisterSetting stream_on = {kNoRegister, 0};
  std::optional<SensorRegisterSetting> stream_off;  // otherwise 0 to the register of stream_on
  std::optional<uint64_t> frame_count;              // reads 0xFF while the sensor is idle
  std::optional<uint32_t> frame_count_period;       // it counts from 1 to this

  std::optional<uint64_t> temperature;
  uint32_t temperature_fraction_bits = 0;  // in a register of 16 bits
  int64_t temperature_start_frame = 2;

  // Exposure.
  SensorRegisterSettings group_hold_start;
  SensorRegisterSettings group_hold_end;
  bool no_group_hold_before_streaming = false;
  ExposureRegisters exposure;
  uint64_t coarse_integration_lshift = kNoRegister;
  uint64_t frame_length_lshift = kNoRegister;
  // Primary, mid and long. Where they have no analogue gains, that of `exposure` serves all.
  std::array<ExposureRegisters, 3> staggered;
  uint64_t long_exposure_lshift = kNoRegister;
  std::array<ExposureRegisters, 2> multiframe;
  std::array<SensorRegisterSettings, 2> strobe;  // by strobe mode
  std::optional<uint64_t> frames_per_request;    // less one
  SensorRegisterSettings prompt_sync;            // makes a changed frame length count at once

  struct TestPattern {
    uint64_t mode = kNoRegister;
    uint64_t alternate_mode = kNoRegister;  // for modes of several images, on sensors that have it
    std::array<uint64_t, 2> cleared_for_black = {kNoRegister, kNoRegister};
    std::optional<uint64_t> cleared_afterwards;
    std::optional<std::array<uint64_t, 4>> data;  // R, G of even rows, G of odd rows, B
    int32_t data_bits = 10;
  } test_pattern;

  // Modes.
  struct ModeId {
    uint64_t page = 0;
    uint64_t address = kNoRegister;
  };
  std::optional<ModeId> mode_id;
  std::optional<uint64_t> transition_prepare;
  std::optional<uint64_t> qbc_remosaic;
  uint64_t page_select = 0xFCFC;
  uint64_t default_page = 0x4000;

  // What the sensor does to its pixels.
  std::optional<WhiteBalanceRegisters> white_balance;
  std::optional<WhiteBalanceRegisters> remosaic_white_balance;
  struct CrosstalkCompensation {
    uint64_t enable_page = 0;
    uint64_t enable_offset = kNoRegister;
    uint64_t enable_value = 0;
    uint64_t position_page = 0;
    uint64_t position_offset = kNoRegister;
    uint64_t full_scale_position = 0;
  };
  std::optional<CrosstalkCompensation> xtc;

  // Phase detection.
  std::optional<uint64_t> pd_window_base;
  struct PdExposure {
    uint64_t address = kNoRegister;
    std::optional<uint64_t> short_value;
    std::optional<uint64_t> long_value;
  };
  std::optional<PdExposure> pd_exposure;
  std::optional<std::array<SensorRegisterSettings, 2>> dodud_merger_select;  // by the selected value
  std::vector<PdSelection> dodud_pd_select_configs;
  std::vector<PdSelection> vavuzad_pd_select_configs;

  // Calibration.
  std::optional<std::array<uint64_t, 2>> lrc_bases;  // left, right
  struct Qsc {
    uint64_t qsc_table = kNoRegister;
    uint64_t qsc_enable = kNoRegister;
    uint64_t enable_value = 1;
    uint64_t disable_value = 0;
  };
  std::optional<Qsc> qsc_registers;
  struct StaticDpc {
    uint64_t static_dpc_pixel_count = kNoRegister;
    uint64_t data = kNoRegister;
  };
  std::optional<StaticDpc> static_dpc;
  std::optional<uint64_t> dpc_enable;

  bool HasWideRegisters() const { return register_bits == 16; }
  bool HasAnalogGainPerExposure() const {
    return staggered[0].analog_gain.exists() && staggered[1].analog_gain.exists() && staggered[2].analog_gain.exists();
  }
  SensorRegisterSetting StreamOff() const { return stream_off.value_or(SensorRegisterSetting{stream_on.address, 0}); }
};

}  // namespace rezaz
