// Watches the displays on a thread of its own. Made by the device context.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <thread>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/display_state_transition/display_state_transition_controller.h"

namespace rezaz {

// While a display goes from an on state to an off state, a wake lock keeps the phone from sleeping before the
// operations have run.
class DisplayStateTransitionControllerImpl : public DisplayStateTransitionController {
 public:
  explicit DisplayStateTransitionControllerImpl(std::unique_ptr<DisplayStateReader> reader);
  ~DisplayStateTransitionControllerImpl() override;

  std::string GetName() const override { return "Display State Transition Controller"; }

  // AlreadyExists when the name is taken. Sets without a state and an empty callback are fatal. Only the set of all
  // states matches a display whose state is not known. Callbacks run one at a time and must not add or delete
  // operations; one that is deleted is not running any more.
  StatusOr<std::unique_ptr<StateTransitionOperationHandle>> AddStateTransitionOperation(
      std::string name, uint32_t from_states, uint32_t to_states, std::function<Status(DisplayState)> callback,
      uint32_t immediate_states) override;
  void DeleteStateTransitionOperation(const std::string& name) override;

 private:
  struct StateTransitionOperation {
    uint32_t from_states;
    uint32_t to_states;
    uint32_t immediate_states;  // 0 once the first run is over
    std::function<Status(DisplayState)> callback;
  };

  void Monitor();
  // False when the controller ends.
  bool PrepareToWait(DisplayState& state);
  void RunImmediateOperations(DisplayState state) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void RunOperations(DisplayState from, DisplayState to) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void InterruptWait() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::unique_ptr<DisplayStateReader> reader_;

  Mutex mutex_;  // held while callbacks run
  CondVar changed_;
  std::map<std::string, StateTransitionOperation> operations_ ABSL_GUARDED_BY(mutex_);
  bool waits_for_display_ ABSL_GUARDED_BY(mutex_) = false;
  bool stopping_ ABSL_GUARDED_BY(mutex_) = false;
  std::thread thread_;
};

}  // namespace rezaz
