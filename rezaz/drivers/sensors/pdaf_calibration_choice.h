// A module's EEPROM has one phase-detection calibration for each way in which its sensor reads those pixels.
#pragma once

#include <algorithm>
#include <span>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/sensor/sensor_mode.h"

namespace rezaz {

inline PdDataType GetPdafCalibrationType(const rezaz_api::SensorModeInfo& mode) {
  return mode.uses_pdaf_calibration_type_3 ? PdDataType::kPartialPd : PdDataType::kVbin;
}

// The first entry of the mode's type; null when there is none.
inline const PdafCalibration* FindPdafCalibration(std::span<const PdafCalibration> entries,
                                                  const rezaz_api::SensorModeInfo& mode) {
  const auto entry = std::ranges::find(entries, GetPdafCalibrationType(mode), &PdafCalibration::pd_data_type);
  return entry != entries.end() ? &*entry : nullptr;
}

}  // namespace rezaz
