// The lens position in the actuator's codes, for a sensor that compensates the crosstalk between its pixels by it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/core/data_types/focus_payloads.h"

namespace rezaz {

class FocusConverter;
class CalibrationDataController;

class XtcLensPosition {
 public:
  // `name` begins the messages. The actuator may be null.
  XtcLensPosition(std::string name, const CameraId& camera, const CalibrationDataController& calibration,
                  std::shared_ptr<FocusConverter> actuator, bool verbose);

  // Within the calibrated range. Nothing, and a warning, when it cannot be told.
  std::optional<rezaz_api::SensorLensPosition> Convert(const ActuatorPosition& position, int64_t frame_number) const;

 private:
  int32_t Clamp(int32_t code) const;

  const std::string name_;
  const uint32_t camera_number_;
  const std::shared_ptr<FocusConverter> actuator_controller_;
  const bool verbose_;
  const std::optional<int32_t> xtc_lens_position_override_;
  int32_t xtc_macro_position_ = 0;
  int32_t xtc_infinity_position_ = 0;
};

}  // namespace rezaz
