// Keeps the code that the launch of a camera needs in memory.
#pragma once

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"

namespace rezaz {

class SmartReadAheadController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSmartReadAhead;

  // Starts a pass in the background. With `update_entries` the files are parsed anew.
  virtual void Wakeup(bool update_entries) = 0;
};

}  // namespace rezaz
