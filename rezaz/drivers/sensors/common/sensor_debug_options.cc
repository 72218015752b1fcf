#include "rezaz/drivers/sensors/common/sensor_debug_options.h"

#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/sensor_properties.h"
#include "rezaz/api/properties/system_properties.h"

namespace rezaz {
namespace {

float GetFloatProperty(std::string_view key) { return SystemProperties::GetInstance().GetAs<float>(key).value_or(0.f); }

}  // namespace

SensorDebugOptions::SensorDebugOptions(bool async_resume_default)
    : temperature_logging(GetBoolProperty("vendor.camera.debug.enable_sensor_temperature_logging", false)),
      temperature_sample_period(
          Milliseconds(GetIntProperty("vendor.camera.debug.sensor_temperature_sample_frequency_ms", 400))),
      read_back_registers(GetBoolProperty("vendor.camera.debug.enable_sensor_read_register", false)),
      forced_mode_index(GetIntProperty("vendor.camera.force.sensor.mode", -1)),
      forced_test_pattern(GetIntProperty("vendor.camera.force.sensor.test_pattern_mode", -1)),
      dodud_merger_override(GetBoolProperty("vendor.camera.debug.enable_dodud_v2s", false)),
      event_log(GetBoolProperty("vendor.camera.debug.enable_sensor_event_log", false)),
      factory_test_mode(kFactoryTest.Get()),
      pd_output_enabled(GetBoolProperty("vendor.camera.debug.sensor_pd_output_enable", true)),
      test_settings_enabled(GetBoolProperty("vendor.camera.debug.sensor_test_settings", false)),
      qsc_enabled(GetBoolProperty("vendor.camera.debug.enable_qsc_cal", true)),
      qbc_remosaic(GetBoolProperty("vendor.camera.debug.enable_sensor_qbc_remosaic", true)),
      calibration_log(GetBoolProperty("vendor.camera.debug.enable_sensor_calibration_log", false)),
      pdaf_calibration_burst(GetBoolProperty("vendor.camera.debug.enable_sensor_pdaf_calibration_burst", true)),
      dodud_pd_select(GetIntProperty("vendor.camera.debug.dodud_pd_select", 0)),
      vavuzad_pd_select(GetIntProperty("vendor.camera.debug.vavuzad_pd_select", 0)),
      allow_digital_gain(GetBoolProperty("vendor.camera.debug.allow_sensor_digital_gain", true)),
      frame_rate(GetFloatProperty("vendor.camera.debug.sensor_frame_rate")),
      ignore_mode_gain_range(GetBoolProperty("vendor.camera.debug.enable_sensor_more", false)),
      async_resume(GetBoolProperty("vendor.camera.debug.enable_sensor_async_resume", async_resume_default)) {
  ReadAtPowerUp();
}

void SensorDebugOptions::ReadAtPowerUp() {
  verbose_settings_log = kEnableSensorSettingLog.Get();
  amberlyn_settling_offset_ms = GetIntProperty("vendor.camera.debug.amberlyn_settling_duration_offset_ms", 0);
  const bool both = GetBoolProperty("vendor.camera.debug.alternative_sensor_clock", false);
  force_alternative_mipi_rate = both || GetBoolProperty("vendor.camera.debug.alternative_sensor_mipi_clock", false);
  force_alternative_dbr_rate = both || GetBoolProperty("vendor.camera.debug.alternative_sensor_dbr_clock", false);
}

void SensorDebugOptions::ReadDebugGains() {
  analog_gain = GetFloatProperty("vendor.camera.debug.analog_gain");
  digital_gain = GetFloatProperty("vendor.camera.debug.digital_gain");
  isp_gain = GetFloatProperty("vendor.camera.debug.isp_gain");
}

}  // namespace rezaz
