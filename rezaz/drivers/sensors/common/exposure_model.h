// Turns exposure times, gains and a frame duration into what a sensor's registers take, and that back into what the
// frame will really have. The gain that the sensor cannot give is left to the image pipe.
#pragma once

#include <cstdint>

#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/drivers/sensors/common/active_sensor_mode.h"

namespace rezaz {

// A view of its arguments, made for each use.
class ExposureModel {
 public:
  ExposureModel(const SensorSetup& setup, const ActiveSensorMode& mode)
      : setup_(setup), mode_(mode), info_(mode.info) {}

  // In the form that the mode needs. Writes the applied times and gains back, the image pipe's gains included.
  StatusOr<SensorExposureSet> Convert(rezaz_api::SensorPerFrameSettings& settings) const;

 private:
  StatusOr<SensorExposureSet> ConvertToRegisterSettings(rezaz_api::SensorPerFrameSettings& settings) const;
  StatusOr<SensorExposureSet> ConvertToMultiExposureRegisterSettings(rezaz_api::SensorPerFrameSettings& settings) const;
  StatusOr<SensorExposureSet> ConvertToMultiframeHdrRegisterSettings(rezaz_api::SensorPerFrameSettings& settings) const;

  int64_t ToLines(Duration time) const;  // at least the shortest exposure, in whole steps
  double ToFrameLines(Duration frame_duration) const;
  uint64_t ShiftFor(int64_t lines) const;
  int64_t Shifted(int64_t lines, uint64_t shift) const;
  Duration LinesToDuration(int64_t lines, uint64_t shift) const;

  double ChooseAnalogGain(double total_gain, double requested) const;
  double ChooseDigitalGain(double remaining_gain, double requested, std::optional<double> isp_gain,
                           bool preserve_total_exposure) const;
  double ChooseIspGain(double remaining_gain) const;
  // Fills the codes in, and returns the gains that they stand for.
  StatusOr<rezaz_api::SensorGainRequest> SetGains(double analog, double digital,
                                                  SensorRegisterExposure& exposure) const;
  std::span<const SensorRegisterSetting> GetStrobeSettings(uint32_t strobe_mode) const;
  void CheckTotalExposure(Duration wanted, const rezaz_api::SensorPerFrameSettings& applied) const;

  const SensorSetup& setup_;
  const ActiveSensorMode& mode_;
  const rezaz_api::SensorModeInfo& info_;
};

// 10 ms at the lowest gains, and the mode's highest frame rate.
StatusOr<SensorExposureSet> GetDefaultExposureSetting(const SensorSetup& setup, const rezaz_api::SensorModeInfo& info);

int64_t RoundToStep(int64_t value, int32_t step, bool round_up);

}  // namespace rezaz
