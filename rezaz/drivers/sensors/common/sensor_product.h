// What tells one kind of image sensor from another: its tables, and the few steps in which it may differ.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/sensors/common/gain_model.h"
#include "rezaz/drivers/sensors/common/sensor_control_registers.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

class SensorBus;

struct SensorTables {
  rezaz_api::SensorStaticProperties properties;  // with the sensor's name
  std::vector<rezaz_api::SensorMode> modes;
  SensorRegisterSettings init_settings;
  Duration defer_init_delay;       // before the init settings
  Duration power_up_to_stream_on;  // at least
  uint32_t sensor_id = 0;
  float setting_version = 1;
  int32_t setting_type = 0;
  SensorControlRegisters registers;
  GainModelConstants analog_gain_constants;
  GainModelConstants digital_gain_constants;
  float readout_factor = 1;
};

// Outlives the threads of its driver, which call it.
class SensorProduct {
 public:
  explicit SensorProduct(SensorTables tables) : tables_(std::move(tables)) {}
  virtual ~SensorProduct() = default;

  const rezaz_api::SensorStaticProperties& GetProperties() const { return tables_.properties; }
  std::span<const rezaz_api::SensorMode> GetModes() const { return tables_.modes; }
  std::span<const SensorRegisterSetting> GetInitSettings() const { return tables_.init_settings; }
  Duration GetDeferInitDelay() const { return tables_.defer_init_delay; }
  Duration GetPowerUpToStreamOnDelay() const { return tables_.power_up_to_stream_on; }
  uint32_t GetSensorId() const { return tables_.sensor_id; }
  float GetSettingVersion() const { return tables_.setting_version; }
  int32_t GetSettingType() const { return tables_.setting_type; }
  const SensorControlRegisters& GetControlRegisters() const { return tables_.registers; }
  const GainModelConstants& analog_gain_constants() const { return tables_.analog_gain_constants; }
  const GainModelConstants& digital_gain_constants() const { return tables_.digital_gain_constants; }
  float GetReadoutFactor() const { return tables_.readout_factor; }

  virtual int32_t ComputeVerticalBlanking(const rezaz_api::SensorMode& mode, int32_t frame_length_lines) const;
  virtual int32_t ComputeHorizontalBlanking(const rezaz_api::SensorMode& mode) const;

  // For sensors that need more than their tables say. A failure ends the driver's operation.
  virtual Status SetupDeviceCleanup(SensorBus& bus) { return OkStatus(); }  // after each enabling or resuming
  virtual Status PreStreamOn(SensorBus& bus) { return OkStatus(); }
  virtual Status PreStreamOff(SensorBus& bus) { return OkStatus(); }
  virtual Status PostStreamOff(SensorBus& bus) { return OkStatus(); }
  virtual Status BeforePowerDown(bool reset_mode) { return OkStatus(); }

  // For a sensor that keeps calibration of its own.
  virtual StatusOr<bool> ValidateCalibrationData() { return true; }

  // Asked before "LoadOtpAndResetSettings", "LoadInitSettings", "ReadSensorId" and "LoadModeSettings".
  virtual bool Bypasses(std::string_view step) const { return false; }

  // On the event thread.
  virtual Status HandleInBandInterrupt(const QmisEvent& event) { return OkStatus(); }
  virtual void OnSofTimeout() {}  // twice in a row, from a sensor that still answers

 private:
  const SensorTables tables_;
};

}  // namespace rezaz
