/*
 * Turns focus events into transitions of the state that applications read. Trigger values from
 * frame metadata and the two sweep callbacks meet in Apply, which looks up the kind of mode, the
 * event and the current state in one table and stores the state it finds. The mode has to arrive
 * through ProcessNewMetadata first, because a fresh machine is in the OFF mode, where a sweep
 * event is refused.
 */
#include "rezaz/api/algo/three_a/af_state_machine.h"

#include <string>
#include <string_view>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

enum class AfStateMachine::Event { kTriggerStart, kTriggerCancel, kNewSweep, kSweepDone };

namespace {

// Indexed by the numeric value of Event, so the names must keep the order of its enumerators.
constexpr std::string_view kEventNames[] = {"TRIGGER_START", "TRIGGER_CANCEL", "new sweep", "sweep done"};

constexpr uint8_t kInactive = ANDROID_CONTROL_AF_STATE_INACTIVE;
constexpr uint8_t kPassiveScan = ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
constexpr uint8_t kPassiveFocused = ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
constexpr uint8_t kActiveScan = ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN;
constexpr uint8_t kFocusedLocked = ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED;
constexpr uint8_t kNotFocusedLocked = ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED;

enum class ModeKind { kNone, kTriggered, kContinuous };

ModeKind KindOf(uint8_t af_mode) {
  switch (af_mode) {
    case ANDROID_CONTROL_AF_MODE_AUTO:
    case ANDROID_CONTROL_AF_MODE_MACRO: return ModeKind::kTriggered;
    case ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO:
    case ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE: return ModeKind::kContinuous;
    // OFF, EDOF and unknown numbers land here; no table row has this kind, so Apply refuses them.
    default: return ModeKind::kNone;
  }
}

StatusBuilder MissingKey(int key) { return StatusBuilder(NotFoundError(StrCat("key: ", key, " not found in map"))); }

}  // namespace

Status AfStateMachine::ProcessNewMetadata(uint8_t af_mode, uint8_t af_trigger, bool focused) {
  // OFF and EDOF come through here on each call, so a trigger in them succeeds and leaves the
  // state inactive instead of being refused by Apply. An unknown mode is also accepted as a
  // change, and fails only at a later trigger or sweep.
  if (af_mode != af_mode_ || af_mode == ANDROID_CONTROL_AF_MODE_OFF || af_mode == ANDROID_CONTROL_AF_MODE_EDOF) {
    af_mode_ = af_mode;
    af_state_ = kInactive;
    return OkStatus();
  }
  if (af_trigger == ANDROID_CONTROL_AF_TRIGGER_CANCEL) return Apply(Event::kTriggerCancel, focused);
  if (af_trigger == ANDROID_CONTROL_AF_TRIGGER_START) return Apply(Event::kTriggerStart, focused);
  // An idle trigger, or a value that is neither start nor cancel, keeps the state.
  return OkStatus();
}

Status AfStateMachine::OnNewSweep(bool focused) { return Apply(Event::kNewSweep, focused); }

Status AfStateMachine::OnSweepDone(bool focused) { return Apply(Event::kSweepDone, focused); }

Status AfStateMachine::Apply(Event event, bool focused) {
  using enum Event;
  using enum ModeKind;
  struct Transition {
    ModeKind kind;
    Event event;
    uint8_t from;
    uint8_t if_focused;
    uint8_t otherwise;
  };
  // Each combination of kind, event and starting state occurs once, so the order of the rows does
  // not matter. Where both outcomes are equal, focus is ignored: a continuous mode that is
  // triggered while inactive locks as not focused even if the image is sharp.
  static constexpr Transition kTransitions[] = {
      {kTriggered, kTriggerStart, kInactive, kActiveScan, kActiveScan},
      {kTriggered, kTriggerStart, kFocusedLocked, kActiveScan, kActiveScan},
      {kTriggered, kTriggerStart, kNotFocusedLocked, kActiveScan, kActiveScan},
      {kTriggered, kTriggerCancel, kActiveScan, kInactive, kInactive},
      {kTriggered, kTriggerCancel, kFocusedLocked, kInactive, kInactive},
      {kTriggered, kTriggerCancel, kNotFocusedLocked, kInactive, kInactive},
      {kTriggered, kSweepDone, kActiveScan, kFocusedLocked, kNotFocusedLocked},
      {kContinuous, kTriggerStart, kInactive, kNotFocusedLocked, kNotFocusedLocked},
      {kContinuous, kTriggerStart, kPassiveScan, kFocusedLocked, kNotFocusedLocked},
      {kContinuous, kTriggerStart, kPassiveFocused, kFocusedLocked, kNotFocusedLocked},
      {kContinuous, kTriggerStart, kFocusedLocked, kFocusedLocked, kFocusedLocked},
      {kContinuous, kTriggerStart, kNotFocusedLocked, kNotFocusedLocked, kNotFocusedLocked},
      {kContinuous, kTriggerCancel, kPassiveScan, kInactive, kInactive},
      {kContinuous, kTriggerCancel, kFocusedLocked, kInactive, kInactive},
      {kContinuous, kTriggerCancel, kNotFocusedLocked, kInactive, kInactive},
      {kContinuous, kNewSweep, kInactive, kPassiveScan, kPassiveScan},
      {kContinuous, kNewSweep, kPassiveFocused, kPassiveScan, kPassiveScan},
      {kContinuous, kSweepDone, kPassiveScan, kPassiveFocused, kPassiveFocused},
  };

  const ModeKind kind = KindOf(af_mode_);
  for (const Transition& transition : kTransitions) {
    if (transition.kind == kind && transition.event == event && transition.from == af_state_) {
      af_state_ = focused ? transition.if_focused : transition.otherwise;
      return OkStatus();
    }
  }

  const std::string_view event_name = kEventNames[static_cast<size_t>(event)];
  const std::string mode_name = MetadataEnumToString(ANDROID_CONTROL_AF_MODE, af_mode_);
  if (kind == kNone) {
    return MissingKey(af_mode_) << "AF state transformation map for mode [" << mode_name << "] and event ["
                                << event_name << "] not found.";
  }
  // The key is the current state here and the mode above, whichever of the two had no entry.
  return MissingKey(af_state_) << "No AF state transformation found for event [" << event_name << "], mode ["
                               << mode_name << "], and current state ["
                               << MetadataEnumToString(ANDROID_CONTROL_AF_STATE, af_state_) << "].";
}

}  // namespace rezaz
