// For nodes that make kernel fences of their own and need the relay for their listeners.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/qmis/fd_event_relay.h"

namespace rezaz {

// Finds the device's relay through the device context.
class FdEventRelayController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFdEventRelay;
  explicit FdEventRelayController(std::shared_ptr<FdEventRelay> relay) : relay_(std::move(relay)) {}
  std::string GetName() const override { return "FdEventRelayController"; }
  const std::shared_ptr<FdEventRelay>& relay() const { return relay_; }

 private:
  const std::shared_ptr<FdEventRelay> relay_;
};

}  // namespace rezaz
