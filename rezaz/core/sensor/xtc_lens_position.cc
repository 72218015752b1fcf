/*
 * Converts the autofocus's logical lens position into an actuator code and pairs it with the
 * calibrated macro and infinity codes. The constructor reads the calibration and the debug
 * override once; Convert then changes no state. Each failure along the way gives an empty result,
 * which leaves the frame without a lens position.
 */
#include "rezaz/core/sensor/xtc_lens_position.h"

#include <utility>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/actuator/actuator_controller.h"

namespace rezaz {
namespace {

// Held as an optional, so an override of 0 can be told from none.
constexpr Property<int32_t> kLensPositionOverride{"vendor.camera.debug.overwrite_sensor_xtc_lens_position", 0,
                                                  "when set, the lens code that the sensor is told"};

}  // namespace

// When the calibration fails, both ends of the range stay 0. The object can still be used, but
// Convert then returns nothing.
XtcLensPosition::XtcLensPosition(std::string name, const CameraId& camera, const CalibrationDataController& calibration,
                                 std::shared_ptr<FocusConverter> actuator, bool verbose)
    : name_(std::move(name)),
      camera_number_(camera.GetVorivuCameraHalIdDeprecated()),
      actuator_controller_(std::move(actuator)),
      verbose_(verbose),
      xtc_lens_position_override_(kLensPositionOverride.Find()) {
  const StatusOr<AutoFocusCalibration> focus = calibration.GetAutoFocusCalibration();
  if (!focus.ok()) {
    LOG(WARNING) << name_ << " xtc_pos no calibration focus data.";
    return;
  }
  xtc_macro_position_ = focus->macro_select_dac;
  xtc_infinity_position_ = focus->infinity_select_dac;
}

std::optional<rezaz_api::SensorLensPosition> XtcLensPosition::Convert(const ActuatorPosition& position,
                                                                      int64_t frame_number) const {
  // Equal ends give no range to place the lens in. This also catches the 0 and 0 left by a failed
  // calibration. The warnings here are limited in rate because the condition can last for many
  // frames.
  if (xtc_macro_position_ == xtc_infinity_position_) {
    LOG_EVERY_N_SEC(WARNING, 5) << name_ << " xtc_pos calibration macro and infinity should not be the same "
                                << xtc_macro_position_;
    return std::nullopt;
  }
  if (actuator_controller_ == nullptr) {
    LOG_EVERY_N_SEC(WARNING, 1) << name_ << " xtc_pos no actuator controller to convert af lens position";
    return std::nullopt;
  }
  // The actuator is asked even when an override is set, so a failed conversion gives nothing in
  // that case too.
  const StatusOr<RawFocusTarget> target =
      actuator_controller_->ConvertFocusRequest({.camera_id = camera_number_, .position = position.value});
  if (!target.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << name_
                                << " xtc_pos Failed to convert logical lens position to raw on frame: " << frame_number
                                << " status: " << target.status();
    return std::nullopt;
  }
  // Shows the code as converted, before the override and the clamp.
  if (verbose_) {
    LOG(INFO) << name_ << " xtc_pos set position from af lens position output port " << target->code << " frame "
              << frame_number;
  }
  if (xtc_lens_position_override_.has_value()) {
    LOG(INFO) << name_ << " xtc_pos overwrite lens position " << *xtc_lens_position_override_;
  }
  // The override goes through Clamp as well, so it cannot leave the calibrated range.
  return rezaz_api::SensorLensPosition{Clamp(xtc_lens_position_override_.value_or(target->code)), xtc_macro_position_,
                                       xtc_infinity_position_};
}

// Infinity is the low end of the range and macro the high one. With infinity at 200 and macro at
// 800, a code of 150 becomes 200, 900 becomes 800, and 500 is kept.
int32_t XtcLensPosition::Clamp(int32_t code) const {
  if (code < xtc_infinity_position_) {
    LOG_EVERY_N_SEC(INFO, 3) << name_ << " xtc_pos current lens position " << code << " is smaller than infinity "
                             << xtc_infinity_position_;
    return xtc_infinity_position_;
  }
  if (code > xtc_macro_position_) {
    LOG_EVERY_N_SEC(INFO, 3) << name_ << " xtc_pos current lens position " << code << " is larger than macro "
                             << xtc_macro_position_;
    return xtc_macro_position_;
  }
  return code;
}

}  // namespace rezaz
