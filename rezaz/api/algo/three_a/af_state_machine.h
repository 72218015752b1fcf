#pragma once

#include <cstdint>

#include "platform/android/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Keeps android.control.afState for a focus algorithm. An event that the mode and state do not allow is
// NotFound and changes nothing. `focused` chooses between the two outcomes of a transition that can fail.
// Not thread-safe.
class AfStateMachine {
 public:
  uint8_t GetAfMode() const { return af_mode_; }
  uint8_t GetAfState() const { return af_state_; }

  // A change of mode starts again from the inactive state, and the trigger that comes with it is not acted on.
  Status ProcessNewMetadata(uint8_t af_mode, uint8_t af_trigger, bool focused);
  Status OnNewSweep(bool focused);
  Status OnSweepDone(bool focused);

  void Reset() { *this = AfStateMachine(); }

 private:
  enum class Event;

  Status Apply(Event event, bool focused);

  uint8_t af_mode_ = ANDROID_CONTROL_AF_MODE_OFF;
  uint8_t af_state_ = ANDROID_CONTROL_AF_STATE_INACTIVE;
};

}  // namespace rezaz
