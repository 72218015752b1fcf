// Runs operations on a thread of its own when the display changes its state.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/utils/display_state_reader/display_state_reader.h"

namespace rezaz {

// Sets of states.
inline constexpr uint32_t kDisplayOnStates = kDisplayStateOn | kDisplayStateHbm;
inline constexpr uint32_t kDisplayOffStates = kDisplayStateOff | kDisplayStateLp | kDisplayStateMp;

class StateTransitionOperationHandle;

class DisplayStateTransitionController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kDisplayStateTransition;

  // The callback also runs once, soon, when the display is in one of the immediate states.
  virtual StatusOr<std::unique_ptr<StateTransitionOperationHandle>> AddStateTransitionOperation(
      std::string name, uint32_t from_states, uint32_t to_states, std::function<Status(DisplayState)> callback,
      uint32_t immediate_states) = 0;
  // For the handle.
  virtual void DeleteStateTransitionOperation(const std::string& name) = 0;
};

// Removes its operation when it goes. The controller outlives it.
class StateTransitionOperationHandle {
 public:
  StateTransitionOperationHandle(std::string name, DisplayStateTransitionController* controller)
      : name_(std::move(name)), controller_(controller) {}
  ~StateTransitionOperationHandle() { controller_->DeleteStateTransitionOperation(name_); }
  StateTransitionOperationHandle(const StateTransitionOperationHandle&) = delete;
  StateTransitionOperationHandle& operator=(const StateTransitionOperationHandle&) = delete;

 private:
  const std::string name_;
  DisplayStateTransitionController* const controller_;
};

}  // namespace rezaz
