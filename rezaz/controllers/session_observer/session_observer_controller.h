// Lets a product hear of every session, before anything is opened for it and after everything was closed.
#pragma once

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"

namespace rezaz {

class SessionObserverController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSessionObserver;

  virtual void OnSessionOpen() = 0;
  virtual void OnSessionClose() = 0;
};

}  // namespace rezaz
