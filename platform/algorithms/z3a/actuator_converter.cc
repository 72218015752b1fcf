#include "platform/algorithms/z3a/actuator_converter.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz::z3a {
namespace {

constexpr uint32_t kUnitPosition = 0;
constexpr uint32_t kUnitCode = 1;

}  // namespace

StatusOr<RawFocusTarget> ActuatorConverter::Convert(const FocusRequest& request) {
  if (request.unit != kUnitPosition && request.unit != kUnitCode)
    return InvalidArgumentErrorBuilder() << "Unknown unit of a lens position: " << request.unit;
  const Travel travel = GetTravel(request.camera_id);
  const double macro = travel.macro_code;
  const double length = travel.infinity_code - macro;
  const double asked = request.unit == kUnitPosition ? request.position : (request.code - macro) / length;
  if (std::isnan(asked)) return InvalidArgumentError("The lens position is not a number");

  const double position = std::clamp(asked, 0.0, 1.0);
  return RawFocusTarget{.position = static_cast<float>(position),
                        .code = SaturatingRound<int32_t>(macro + position * length),
                        .focus_distance = travel.lens ? travel.lens->FocusDistanceOf(static_cast<float>(position)) : 0};
}

StatusOr<ActuatorInfo> ActuatorConverter::GetActuatorInfo(const ActuatorConfiguration& configuration) {
  Travel travel;
  const AutoFocusCalibration* calibration = configuration.calibration;
  if (calibration != nullptr && calibration->macro_select_dac != calibration->infinity_select_dac) {
    travel.macro_code = calibration->macro_select_dac;
    travel.infinity_code = calibration->infinity_select_dac;
  }
  if (configuration.camera_characteristics != nullptr) {
    travel.lens = ThinLens::Of(configuration.camera_characteristics);
  } else if (configuration.lens != nullptr) {
    const ThinLens lens = {static_cast<float>(configuration.lens->focal_length),
                           static_cast<float>(configuration.lens->near_focus_distance)};
    if (lens.IsValid()) travel.lens = lens;
  }
  const platform::MutexLock lock(mutex_);
  travels_[configuration.camera_id] = travel;
  return ActuatorInfo();
}

ActuatorConverter::Travel ActuatorConverter::GetTravel(uint32_t camera_id) {
  const platform::MutexLock lock(mutex_);
  const auto found = travels_.find(camera_id);
  return found != travels_.end() ? found->second : Travel();
}

}  // namespace rezaz::z3a
