/*
 * Runs callbacks when the display changes state, all of them on one monitoring thread. The thread
 * repeats three steps: PrepareToWait settles which state it last knew, the reader blocks without
 * the mutex until the display differs from that state, and RunOperations calls the operations that
 * match the step between the two. Callers on other threads change the map of operations under the
 * mutex and then wake the thread, by the condition variable if it has nothing to watch or by
 * InterruptWait if it sits in the reader. The flag waits_for_display_ tells which of the two is
 * needed.
 */
#include "rezaz/controllers/display_state_transition/display_state_transition_controller_impl.h"

#include <pthread.h>

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/display_state_transition/wake_lock.h"

namespace rezaz {
namespace {

constexpr uint32_t kAnyDisplayState = kDisplayOnStates | kDisplayOffStates;
constexpr Duration kPauseAfterFailure = Seconds(1);

// The full set is compared as a whole, so that it also matches a state that has no bit in common
// with it.
bool Matches(uint32_t states, DisplayState state) { return states == kAnyDisplayState || (states & state) != 0; }

}  // namespace

// The thread starts inside the initializer list and uses the other members at once, so thread_
// must stay the last member that is declared.
DisplayStateTransitionControllerImpl::DisplayStateTransitionControllerImpl(std::unique_ptr<DisplayStateReader> reader)
    : reader_(std::move(reader)), thread_([this] { Monitor(); }) {}

DisplayStateTransitionControllerImpl::~DisplayStateTransitionControllerImpl() {
  {
    const MutexLock lock(mutex_);
    stopping_ = true;
    changed_.SignalAll();
    // The signal reaches a thread that waits for operations or pauses after a failure, the
    // interruption one that is blocked in the reader.
    InterruptWait();
  }
  // Joined without the mutex, because the thread needs it once more to see stopping_.
  thread_.join();
}

StatusOr<std::unique_ptr<StateTransitionOperationHandle>>
DisplayStateTransitionControllerImpl::AddStateTransitionOperation(std::string name, uint32_t from_states,
                                                                  uint32_t to_states,
                                                                  std::function<Status(DisplayState)> callback,
                                                                  uint32_t immediate_states) {
  const MutexLock lock(mutex_);
  if (operations_.contains(name)) {
    return AlreadyExistsErrorBuilder() << "Task with name \"" << name << "\" already exists.";
  }
  CHECK(from_states != DisplayState::kDisplayStateUnknown);
  CHECK(to_states != DisplayState::kDisplayStateUnknown);
  CHECK(callback) << "State transition callback must be set";
  LOG(INFO) << "Adding state transition operation " << name;
  // The map is ordered by name, and so are the callbacks of one transition. The name is copied
  // here because the handle takes it below.
  operations_[name] = {from_states, to_states, immediate_states, std::move(callback)};
  changed_.SignalAll();
  // Without immediate states the running wait can go on: the next change looks the operations up
  // afresh.
  if (immediate_states != 0) InterruptWait();
  return std::make_unique<StateTransitionOperationHandle>(std::move(name), this);
}

void DisplayStateTransitionControllerImpl::DeleteStateTransitionOperation(const std::string& name) {
  // Callbacks run under this mutex, so the deletion waits for one that is running.
  const MutexLock lock(mutex_);
  LOG(INFO) << "Removing state transition operation " << name;
  CHECK(operations_.erase(name))
      << "Operation removed before handle was destroyed, this indicates a programming error exists.";
}

void DisplayStateTransitionControllerImpl::InterruptWait() {
  // Before the flag is set the thread still has to pass PrepareToWait, where it reads stopping_
  // and the operations again.
  if (!waits_for_display_) return;
  // One that is pending already wakes the thread as well.
  if (const Status status = reader_->AbortWait(); !status.ok() && status.code() != StatusCode::kFailedPrecondition) {
    LOG(ERROR) << "Error interrupting WaitForStateTransition: " << status;
  }
}

void DisplayStateTransitionControllerImpl::Monitor() {
  pthread_setname_np(pthread_self(), "DisplayMonitor");
  LOG(INFO) << "Starting display state monitoring thread";
  DisplayState current = kDisplayStateUnknown;
  while (PrepareToWait(current)) {
    // The mutex is free during this wait, so that operations can come and go.
    const StatusOr<DisplayState> next = reader_->WaitForDisplayStateChange(current);
    const MutexLock lock(mutex_);
    waits_for_display_ = false;
    if (next.ok() && !stopping_) {
      RunOperations(current, *next);
      // Moves on only after a success. After an interruption or an error the next wait starts from
      // the last state that was handled, so a change in between is still noticed.
      current = *next;
    } else if (next.status().code() == StatusCode::kAborted) {
      LOG(INFO) << "WaitForStateTransition was interrupted";
    } else if (!next.ok()) {
      LOG_EVERY_N_SEC(ERROR, 5) << "WaitForStateTransition failed: " << next.status();
      // Keeps a failing reader from spinning. Only stopping_ cuts the pause short; a new operation
      // waits until it is over.
      changed_.WaitFor(mutex_, kPauseAfterFailure, [this] {
        mutex_.AssertHeld();
        return stopping_;
      });
    }
  }
  LOG(INFO) << "Exiting display state monitoring thread";
}

bool DisplayStateTransitionControllerImpl::PrepareToWait(DisplayState& state) {
  const MutexLock lock(mutex_);
  if (operations_.empty()) state = kDisplayStateUnknown;  // nobody watches it
  while (operations_.empty() && !stopping_) changed_.Wait(mutex_);
  if (stopping_) return false;
  const bool has_immediate =
      std::ranges::any_of(operations_, [](const auto& entry) { return entry.second.immediate_states != 0; });
  // An immediate run needs the state of now, and not the one from before the wait.
  if (state == kDisplayStateUnknown || has_immediate) {
    const StatusOr<DisplayState> present = reader_->GetDisplayState();
    // After a failed read the old state stays, which may be the unknown one.
    if (!present.ok()) LOG(ERROR) << "Failed to read display state: " << present.status();
    // The registration may have interrupted the wait just when the display had changed.
    const DisplayState before = std::exchange(state, present.value_or(state));
    // With On known before and Off read now, the operations for On to Off run here, since the
    // reader will not report that change again.
    if (before != kDisplayStateUnknown && before != state) RunOperations(before, state);
  }
  RunImmediateOperations(state);
  // Set under the same lock as the checks above, so a registration that comes after them finds the
  // flag and interrupts the wait.
  waits_for_display_ = true;
  return true;
}

void DisplayStateTransitionControllerImpl::RunImmediateOperations(DisplayState state) {
  for (auto& [name, operation] : operations_) {
    // Cleared before the state is looked at: there is one attempt, even if the state is unknown,
    // does not match or the callback fails.
    const uint32_t states = std::exchange(operation.immediate_states, 0);
    if (states == 0) continue;
    if (state == kDisplayStateUnknown) {
      LOG(ERROR) << "Cannot run immediate callback with unknown display state.";
    } else if (Matches(states, state)) {
      const Status status = operation.callback(state);
      if (!status.ok()) LOG(ERROR) << "StateTransitionOperation failed : " << name << " : " << status;
    }
  }
}

void DisplayStateTransitionControllerImpl::RunOperations(DisplayState from, DisplayState to) {
  const bool goes_off = (from & kDisplayOnStates) != 0 && (to & kDisplayOffStates) != 0;
  // Outside the loop, so that one lock covers the remaining callbacks and is released on return.
  std::unique_ptr<WakeLock> wake_lock;
  for (const auto& [name, operation] : operations_) {
    if (!Matches(operation.from_states, from) || !Matches(operation.to_states, to)) continue;
    // Taken at the first match, so a transition that nobody watches costs no call to the suspend
    // service.
    if (goes_off && wake_lock == nullptr) {
      StatusOr<std::unique_ptr<WakeLock>> acquired = AcquireWakeLock();
      if (!acquired.ok()) LOG(ERROR) << "Failed to acquire wake lock: " << acquired.status();
      // Without a lock the callback runs all the same, and the next match tries again.
      wake_lock = std::move(acquired).value_or(nullptr);
    }
    const Status status = operation.callback(to);
    if (!status.ok()) LOG(ERROR) << "StateTransitionOperation failed : " << name << " : " << status;
  }
}

}  // namespace rezaz
