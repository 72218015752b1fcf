// Samples the flicker of the light with the spectral sensor as long as somebody holds a context.
#pragma once

#include <memory>

#include "platform/algorithms/z3a/flicker_data.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Thread-safe.
class FlickerContext {
 public:
  virtual ~FlickerContext() = default;

  // A copy of what the running sampling window has brought so far; nothing just after one has closed.
  virtual StatusOr<std::shared_ptr<FlickerData>> GetFlickerData() = 0;
};

class FlickerController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFlicker;

  virtual StatusOr<std::unique_ptr<FlickerContext>> AcquireFlickerContext() = 0;
};

}  // namespace rezaz
