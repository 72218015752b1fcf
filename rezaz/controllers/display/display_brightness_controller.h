// The state and brightness of the phone's own screens, which light what the front camera sees.
#pragma once

#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct DisplayData;  // platform/algorithms/z3a/algo_records.h

// The displays are sampled for as long as somebody holds it. Thread-safe.
class DisplayBrightnessContext {
 public:
  virtual ~DisplayBrightnessContext() = default;

  // The latest sample; reads no file. Internal while there is none.
  virtual StatusOr<DisplayData> GetDisplayData() = 0;
};

class DisplayBrightnessController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kDisplayBrightness;

  virtual StatusOr<std::shared_ptr<DisplayBrightnessContext>> GetContext() = 0;
};

}  // namespace rezaz
