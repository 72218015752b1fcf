// Moves the focus lens of one camera. A camera with a fixed lens has none.
#pragma once

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class ActuatorController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kActuator;

  // The actuator's code for a logical position, or the reverse.
  virtual StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) = 0;
};

}  // namespace rezaz
