// Keeps the calibration that goes into the sensor itself, and writes it once after each power-up or resume.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/common/sensor_hot_pixel_map_provider.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

// Needs the driver's I/O lock.
class SensorCalibration {
 public:
  SensorCalibration(const SensorSetup& setup, SensorBus& bus) : setup_(setup), registers_(setup.registers), bus_(bus) {}

  // A part that does not fit this sensor or itself is left out, with an error in the log.
  void Set(CalibrationData data);
  Status LoadCalibrationData(bool wait_for_completion);
  void OnRegistersLost() { calibration_loaded_ = false; }

  // Logs what the sensor holds, if that is switched on.
  void ReadBack() const;

  // Nothing without a list of defective pixels.
  std::optional<std::vector<int32_t>> GetHotPixelMap(const rezaz_api::SensorModeInfo& mode);

 private:
  template <typename Values>
  void AppendBurstWrite(std::string_view name, uint64_t address, const Values& values, SensorProgram& program) const;
  void AppendPdaf(SensorProgram& program) const;
  void AppendQsc(SensorProgram& program) const;
  void AppendQscEnable(bool on, SensorProgram& program) const;
  void AppendStaticDpc(SensorProgram& program) const;
  void ReadBackQsc() const;

  const SensorSetup& setup_;
  const SensorControlRegisters& registers_;
  SensorBus& bus_;
  CalibrationData data_;
  std::optional<SensorHotPixelMapProvider> hot_pixels_;
  bool calibration_loaded_ = false;
};

}  // namespace rezaz
