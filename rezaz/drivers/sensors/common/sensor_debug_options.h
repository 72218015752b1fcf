// The system properties that change what a sensor driver does, read ahead so that no frame has to.
#pragma once

#include <atomic>
#include <cstdint>

#include "rezaz/api/time/time.h"

namespace rezaz {

struct SensorDebugOptions {
  explicit SensorDebugOptions(bool async_resume_default);

  void ReadAtPowerUp();
  void ReadDebugGains();

  const bool temperature_logging;
  const Duration temperature_sample_period;
  const bool read_back_registers;
  const int32_t forced_mode_index;    // -1: none
  const int32_t forced_test_pattern;  // -1: none
  const bool dodud_merger_override;
  const bool event_log;
  const bool factory_test_mode;
  const bool pd_output_enabled;
  const bool test_settings_enabled;
  const bool qsc_enabled;
  const bool qbc_remosaic;
  const bool calibration_log;
  const bool pdaf_calibration_burst;
  const uint8_t dodud_pd_select;  // 0: as asked
  const uint8_t vavuzad_pd_select;
  const bool allow_digital_gain;
  const float frame_rate;  // 0: as asked
  const bool ignore_mode_gain_range;
  const bool async_resume;

  // Of ReadAtPowerUp.
  std::atomic<bool> verbose_settings_log = false;
  std::atomic<int32_t> amberlyn_settling_offset_ms = 0;
  std::atomic<bool> force_alternative_mipi_rate = false;
  std::atomic<bool> force_alternative_dbr_rate = false;

  // Of ReadDebugGains; 0: as asked.
  std::atomic<double> analog_gain = 0;
  std::atomic<double> digital_gain = 0;
  std::atomic<double> isp_gain = 0;
};

}  // namespace rezaz
