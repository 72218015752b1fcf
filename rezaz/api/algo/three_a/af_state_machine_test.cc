/*
 * Drives the machine with one-letter events and compares the states that follow. Send translates a
 * letter into a call, NextStates replays a history and then tries each letter of kEvents on its
 * own copy, and the tests hold the resulting nine-character strings against the expected ones for
 * each mode.
 */
#include "rezaz/api/algo/three_a/af_state_machine.h"

#include <string>
#include <string_view>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

constexpr uint8_t kIdle = ANDROID_CONTROL_AF_TRIGGER_IDLE;
constexpr uint8_t kStart = ANDROID_CONTROL_AF_TRIGGER_START;

// Events as letters: Start, Cancel, Idle, New sweep and sweep Done, in lower case when the image is not in focus.
constexpr std::string_view kEvents = "SsCcINnDd";

Status Send(AfStateMachine& machine, char event) {
  const bool focused = std::isupper(event) != 0;
  // Passing the current mode back keeps ProcessNewMetadata from seeing a change of mode, which
  // would drop the trigger.
  const uint8_t mode = machine.GetAfMode();
  switch (std::toupper(event)) {
    case 'S': return machine.ProcessNewMetadata(mode, kStart, focused);
    case 'C': return machine.ProcessNewMetadata(mode, ANDROID_CONTROL_AF_TRIGGER_CANCEL, focused);
    case 'N': return machine.OnNewSweep(focused);
    case 'D': return machine.OnSweepDone(focused);
    default: return machine.ProcessNewMetadata(mode, kIdle, focused);
  }
}

// For each of kEvents the number of the state that follows `history`, or '-' for a refusal.
std::string NextStates(uint8_t mode, std::string_view history) {
  AfStateMachine start;
  EXPECT_OK(start.ProcessNewMetadata(mode, kIdle, false));
  // The history itself must consist of events that are allowed, or the test fails here.
  for (const char event : history) EXPECT_OK(Send(start, event));

  std::string states;
  for (const char event : kEvents) {
    // A fresh copy gives each letter the same starting state, whatever the letter before it did.
    AfStateMachine machine = start;
    const Status status = Send(machine, event);
    states += status.ok() ? static_cast<char>('0' + machine.GetAfState()) : '-';
    if (!status.ok()) EXPECT_EQ(machine.GetAfState(), start.GetAfState());
  }
  return states;
}

// 0 inactive, 1 passive scan, 2 passive focused, 3 active scan, 4 focused and locked, 5 not focused and locked.
TEST(AfStateMachineTest, EveryEventInEveryStateOfEveryMode) {
  for (const uint8_t mode : {ANDROID_CONTROL_AF_MODE_AUTO, ANDROID_CONTROL_AF_MODE_MACRO}) {
    // In the order of kEvents: both starts begin a scan (3), both cancels are refused, idle stays
    // at 0, and the four sweep events are refused.
    EXPECT_EQ(NextStates(mode, ""), "33--0----");
    EXPECT_EQ(NextStates(mode, "S"), "--003--45");
    EXPECT_EQ(NextStates(mode, "SD"), "33004----");
    EXPECT_EQ(NextStates(mode, "Sd"), "33005----");
  }
  for (const uint8_t mode : {ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO, ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE}) {
    EXPECT_EQ(NextStates(mode, ""), "55--011--");
    EXPECT_EQ(NextStates(mode, "N"), "45001--22");
    EXPECT_EQ(NextStates(mode, "ND"), "45--211--");
    EXPECT_EQ(NextStates(mode, "NDS"), "44004----");
    EXPECT_EQ(NextStates(mode, "S"), "55005----");
  }
  for (const uint8_t mode : {ANDROID_CONTROL_AF_MODE_OFF, ANDROID_CONTROL_AF_MODE_EDOF}) {
    // Triggers succeed without effect in these modes, while sweeps have no transition.
    EXPECT_EQ(NextStates(mode, ""), "00000----");
  }
}

TEST(AfStateMachineTest, AChangeOfModeStartsAgainAndSwallowsItsTrigger) {
  AfStateMachine machine;
  ASSERT_OK(machine.ProcessNewMetadata(ANDROID_CONTROL_AF_MODE_AUTO, kIdle, false));
  ASSERT_OK(Send(machine, 'S'));
  // Had the trigger been acted on, the state would be 3, active scan, rather than 0.
  ASSERT_OK(machine.ProcessNewMetadata(ANDROID_CONTROL_AF_MODE_MACRO, kStart, true));
  EXPECT_EQ(machine.GetAfState(), ANDROID_CONTROL_AF_STATE_INACTIVE);

  ASSERT_OK(machine.ProcessNewMetadata(7, kStart, true));
  EXPECT_THAT(Send(machine, 'S'),
              StatusIs(StatusCode::kNotFound, HasSubstr("unmapped value: 0x7] and event [TRIGGER_START] not found.")));
}

}  // namespace
}  // namespace rezaz
