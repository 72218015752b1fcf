/*
 * Holds a table of debug properties with their defaults and copies their values into
 * SensorDebugOptions, so that the driver reads plain members instead of looking properties up.
 * Most are read once, by the constructor, into const members, so changing such a property affects
 * only options constructed later. ReadAtPowerUp and ReadDebugGains can be called again and store
 * into atomics, which other threads may read meanwhile.
 */
#include "rezaz/drivers/sensors/common/sensor_debug_options.h"

#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/sensor_module_properties.h"

namespace rezaz {
namespace {

constexpr Property<bool> kTemperatureLog{"vendor.camera.debug.enable_sensor_temperature_logging", false,
                                         "logs the sensor's temperature once a second"};
constexpr Property<int32_t> kTemperatureSamplePeriodMs{
    "vendor.camera.debug.sensor_temperature_sample_frequency_ms", 400,
    "how long a reading of the sensor's temperature counts before the next is taken, in ms"};
constexpr Property<bool> kReadBackRegisters{
    "vendor.camera.debug.enable_sensor_read_register", false,
    "logs the registers that /data/vendor/camera/sensor_read_settings lists, with every frame"};
// -1 stands for none because 0 is already an index.
constexpr Property<int32_t> kForcedMode{"vendor.camera.force.sensor.mode", -1,
                                        "index of the sensor's mode in every session; -1: as the session needs; "
                                        "force.sensor.mode.camera_id narrows it to one camera"};
// 0 is a mode of its own in android.sensor.testPatternMode, off, so it overrides requests that ask
// for a pattern. Only -1 leaves them alone.
constexpr Property<int32_t> kForcedTestPattern{
    "vendor.camera.force.sensor.test_pattern_mode", -1,
    "the sensor's test pattern, as in android.sensor.testPatternMode; -1: as requests ask"};
// Only says whether to override; the value itself comes from the other property.
constexpr Property<bool> kOverrideDodudMerger{"vendor.camera.debug.enable_dodud_v2s", false,
                                              "force_v2_dodud sets what the sensor's dodud merger selects"};
constexpr Property<bool> kEventLog{"vendor.camera.debug.enable_sensor_event_log", false,
                                   "logs the sensor's events, and when it is powered"};
constexpr Property<bool> kPdOutput{"vendor.camera.debug.sensor_pd_output_enable", true,
                                   "false: the sensor's modes have no phase-detection images"};
constexpr Property<bool> kTestSettings{"vendor.camera.debug.sensor_test_settings", false,
                                       "every frame also writes the registers that a file in "
                                       "/data/vendor/camera/sensor_test_settings/ lists for the sensor"};
// False does not leave the sensor as it is: SensorCalibration::AppendQsc then writes the disable
// value, and ReadBack skips the table.
constexpr Property<bool> kQscCalibration{"vendor.camera.debug.enable_qsc_cal", true,
                                         "the sensor gets the QSC calibration of its module"};
constexpr Property<bool> kQbcRemosaic{"vendor.camera.debug.enable_sensor_qbc_remosaic", true,
                                      "false: the sensor does not remosaic when its virtual camera takes over"};
constexpr Property<bool> kCalibrationLog{"vendor.camera.debug.enable_sensor_calibration_log", false,
                                         "logs the calibration as the sensor's registers have it"};
// Counts only where the register table has supports_burst; other sensors get one write per gain
// either way.
constexpr Property<bool> kPdafCalibrationBurst{"vendor.camera.debug.enable_sensor_pdaf_calibration_burst", true,
                                               "phase-detection gains are written in bursts, not one by one"};
// Kept in a uint8_t, so the constructor narrows the number: 256 would arrive as 0, which means as
// asked.
constexpr Property<int32_t> kDodudPdSelect{
    "vendor.camera.debug.dodud_pd_select", 0,
    "which gain of the dodud mode phase detection gets, 1: low, 2: high; 0: as asked"};
constexpr Property<int32_t> kVavuzadPdSelect{
    "vendor.camera.debug.vavuzad_pd_select", 0,
    "which gain of the vavuzad mode phase detection gets, 1: low, 2: high; 0: as asked"};
constexpr Property<bool> kAllowDigitalGain{
    "vendor.camera.debug.allow_sensor_digital_gain", true,
    "false: gain beyond the sensor's analog one is left to the image signal processor"};
constexpr Property<float> kFrameRate{"vendor.camera.debug.sensor_frame_rate", 0,
                                     "frames a second of every mode that reaches them; 0: as asked"};
constexpr Property<bool> kIgnoreModeGainRange{"vendor.camera.debug.enable_sensor_more", false,
                                              "every mode may use the sensor's whole range of analog gains"};
// The default here is not what an unset property gives: the constructor uses Find and falls back
// to async_resume_default.
constexpr Property<bool> kAsyncResume{
    "vendor.camera.debug.enable_sensor_async_resume", true,
    "nobody waits while a resumed sensor gets its settings; unset: as the product has it"};
constexpr Property<int32_t> kAmberlynSettlingOffsetMs{"vendor.camera.debug.amberlyn_settling_duration_offset_ms", 0,
                                                      "ms that the frame takes longer in which the aperture moves"};
// Adds to the two switches below and cannot turn either of them off.
constexpr Property<bool> kAlternativeClocks{
    "vendor.camera.debug.alternative_sensor_clock", false,
    "as alternative_sensor_mipi_clock and alternative_sensor_dbr_clock together"};
constexpr Property<bool> kAlternativeMipiClock{
    "vendor.camera.debug.alternative_sensor_mipi_clock", false,
    "modes run at their alternative MIPI rate, as when the usual one disturbs the radio"};
constexpr Property<bool> kAlternativeDbrClock{
    "vendor.camera.debug.alternative_sensor_dbr_clock", false,
    "modes run at their alternative DBR rate, as when the usual one disturbs the radio"};
constexpr Property<float> kAnalogGain{"vendor.camera.debug.analog_gain", 0,
                                      "the sensor's analog gain in every frame; below its least one: as exposure asks"};
constexpr Property<float> kDigitalGain{
    "vendor.camera.debug.digital_gain", 0,
    "the sensor's digital gain in every frame; below its least one: as exposure asks"};
constexpr Property<float> kIspGain{"vendor.camera.debug.isp_gain", 0,
                                   "the image signal processor's gain in every frame; below 1: as exposure asks"};

}  // namespace

// The const members can be set only here. kFactoryTest, like kEnableSensorSettingLog in
// ReadAtPowerUp, comes from an included header and not from the table above.
SensorDebugOptions::SensorDebugOptions(bool async_resume_default)
    : temperature_logging(kTemperatureLog.Get()),
      temperature_sample_period(Milliseconds(kTemperatureSamplePeriodMs.Get())),
      read_back_registers(kReadBackRegisters.Get()),
      forced_mode_index(kForcedMode.Get()),
      forced_test_pattern(kForcedTestPattern.Get()),
      dodud_merger_override(kOverrideDodudMerger.Get()),
      event_log(kEventLog.Get()),
      factory_test_mode(kFactoryTest.Get()),
      pd_output_enabled(kPdOutput.Get()),
      test_settings_enabled(kTestSettings.Get()),
      qsc_enabled(kQscCalibration.Get()),
      qbc_remosaic(kQbcRemosaic.Get()),
      calibration_log(kCalibrationLog.Get()),
      pdaf_calibration_burst(kPdafCalibrationBurst.Get()),
      dodud_pd_select(kDodudPdSelect.Get()),
      vavuzad_pd_select(kVavuzadPdSelect.Get()),
      allow_digital_gain(kAllowDigitalGain.Get()),
      frame_rate(kFrameRate.Get()),
      ignore_mode_gain_range(kIgnoreModeGainRange.Get()),
      async_resume(kAsyncResume.Find().value_or(async_resume_default)) {
  // Gives these atomics their property values before the first power-up; otherwise they would keep
  // the false and 0 of their declarations. The debug gains do keep their 0, as asked, until
  // ReadDebugGains is called.
  ReadAtPowerUp();
}

void SensorDebugOptions::ReadAtPowerUp() {
  verbose_settings_log = kEnableSensorSettingLog.Get();
  amberlyn_settling_offset_ms = kAmberlynSettlingOffsetMs.Get();
  // Read once, so that both rates follow the same answer. With only alternative_sensor_clock set,
  // both flags become true; with only alternative_sensor_mipi_clock set, the MIPI flag is true and
  // the DBR flag false.
  const bool both = kAlternativeClocks.Get();
  force_alternative_mipi_rate = both || kAlternativeMipiClock.Get();
  force_alternative_dbr_rate = both || kAlternativeDbrClock.Get();
}

// These are three separate stores: a reader on another thread can meet the new analog gain
// together with the old digital one.
void SensorDebugOptions::ReadDebugGains() {
  analog_gain = kAnalogGain.Get();
  digital_gain = kDigitalGain.Get();
  isp_gain = kIspGain.Get();
}

}  // namespace rezaz
