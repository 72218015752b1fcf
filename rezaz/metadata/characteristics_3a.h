// The exposure, focus and white-balance algorithms know best which modes and ranges a camera supports. The model data
// asks them and lays their answers over the product's own values.

#pragma once

#include <optional>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"

namespace rezaz {

struct Characteristics3A {
  std::optional<AeCharacteristics> ae;
  std::optional<AfCharacteristics> af;
  std::optional<AwbCharacteristics> awb;
};

// The group of a null controller is absent.
Characteristics3A BuildCharacteristics3A(const ModuleSpec& module, AutoExposureController* ae, AutoFocusController* af,
                                         AutoWhiteBalanceController* awb);

// Focus and white balance replace all their members; exposure only those for which it has a value. An absent group
// changes nothing, except that the vendor values of exposure are cleared.
void UpdateCharacteristics3A(const Characteristics3A& characteristics_3a, CameraCharacteristics* characteristics);

}  // namespace rezaz
