/*
 * Runs the real controller and reader against a simulated sysfs tree and simulated services.
 * SetDisplay changes the tree, the monitoring thread calls the recorded callbacks, and the test
 * takes their runs from a blocking queue in the order in which they happened. Waiting for an
 * immediate run before the display is changed makes sure that the thread knows the state from
 * which the change starts.
 */
#include "rezaz/controllers/display_state_transition/display_state_transition_controller_impl.h"

#include <filesystem>

#include "platform/android/services/simulated_services.h"
#include "platform/android/sysfs.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/api/util/file.h"
#include "rezaz/qmis/device/poll_interrupt.h"

namespace rezaz {
namespace {

using ::testing::IsEmpty;

constexpr uint32_t kAnyState = kDisplayOnStates | kDisplayOffStates;

class DisplayStateTransitionTest : public testing::Test {
 protected:
  struct Run {
    std::string operation;
    DisplayState state;
    bool awake;  // a wake lock was held

    friend bool operator==(const Run&, const Run&) = default;
  };

  DisplayStateTransitionTest() {
    platform::ResetServices();
    // Nodes left by an earlier test would give this one a wrong first state.
    std::filesystem::remove_all(DevicePath("/sys"));
    EXPECT_TRUE(platform::CreateSysfsNodes(DevicePath("/")));
    controller_ = std::make_unique<DisplayStateTransitionControllerImpl>(*DisplayStateReader::Create(
        kDisplayTypePrimary, *PollInterrupt::Create(MakeSyscallInterface()), MakeSyscallInterface()));
  }

  static void SetDisplay(const char* state) { EXPECT_TRUE(platform::SetDisplayState(DevicePath("/"), state)); }

  // Each run of the operation is recorded, and fails.
  auto Add(const std::string& name, uint32_t from, uint32_t to, uint32_t immediate = 0) {
    return controller_->AddStateTransitionOperation(
        name, from, to,
        [this, name](DisplayState state) {
          // The wake locks are looked at inside the callback, since the controller gives its lock
          // back soon after.
          runs_.Push({name, state, !platform::HeldWakeLocks().empty()});
          return InternalError("as the test wants");
        },
        immediate);
  }

  // Waits for it.
  Run NextRun() {
    Run run;
    EXPECT_TRUE(runs_.WaitForItem() && runs_.TryPop(&run));
    return run;
  }

  // Declared before the controller, whose destructor joins the thread that pushes into the queue.
  BlockingQueue<Run> runs_;
  std::unique_ptr<DisplayStateTransitionControllerImpl> controller_;
};

TEST_F(DisplayStateTransitionTest, RunsWhatMatchesATransitionAndStaysAwakeWhileTheDisplayGoesOff) {
  const auto off = *Add("off", kDisplayOnStates, kDisplayOffStates);
  const auto on = *Add("on", kDisplayOffStates, kDisplayOnStates, /*immediate=*/kDisplayOnStates);
  EXPECT_EQ(NextRun(), (Run{"on", kDisplayStateOn, false}));
  // Matches neither operation. A run caused by it would turn up in the next NextRun and fail the
  // comparison.
  SetDisplay("HBM");  // stays on
  SetDisplay("LP");
  EXPECT_EQ(NextRun(), (Run{"off", kDisplayStateLp, true}));
  const auto any = *Add("any", kAnyState, kDisplayOffStates, /*immediate=*/kAnyState);
  // An immediate run is no transition, so it takes no wake lock.
  EXPECT_EQ(NextRun(), (Run{"any", kDisplayStateLp, false}));
  SetDisplay("Off");
  // LP already counts as an off state. From LP to Off "off" does not match, and "any" runs without
  // a wake lock.
  EXPECT_EQ(NextRun(), (Run{"any", kDisplayStateOff, false}));
  SetDisplay("On");
  EXPECT_EQ(NextRun(), (Run{"on", kDisplayStateOn, false}));
  EXPECT_THAT(platform::HeldWakeLocks(), IsEmpty());
}

TEST_F(DisplayStateTransitionTest, AnOperationThatWasRemovedNeverRuns) {
  {
    const auto first = *Add("pre-allocation", kDisplayOnStates, kDisplayOffStates);
    EXPECT_THAT(Add("pre-allocation", kAnyState, kAnyState), StatusIs(StatusCode::kAlreadyExists));
  }
  SetDisplay("Off");
  // Monitoring goes on with the state of now, whatever has changed while nobody watched.
  const auto second = *Add("pre-allocation", kDisplayOffStates, kDisplayOnStates, /*immediate=*/kDisplayOffStates);
  EXPECT_EQ(NextRun(), (Run{"pre-allocation", kDisplayStateOff, false}));

  // Registers and deletes in quick succession while the thread works, so that deletions meet it at
  // different points of its loop.
  for (int round = 0; round < 100; ++round) {
    bool is_registered = true;
    auto handle = *controller_->AddStateTransitionOperation(
        "short-lived", kAnyState, kAnyState,
        [&](DisplayState) {
          EXPECT_TRUE(is_registered);
          return OkStatus();
        },
        kAnyState);
    // Once the handle is gone the callback must not run. A late run would find the flag false.
    handle.reset();
    is_registered = false;
  }
  // The operation that stayed must still be served after all the interruptions.
  SetDisplay("On");
  EXPECT_EQ(NextRun(), (Run{"pre-allocation", kDisplayStateOn, false}));
}

TEST_F(DisplayStateTransitionTest, RunsWithoutASuspendServiceToo) {
  platform::RemoveService(std::string(aidl::android::system::suspend::ISystemSuspend::descriptor) + "/default");
  const auto off = *Add("off", kDisplayOnStates, kDisplayOffStates, kDisplayOnStates);
  EXPECT_EQ(NextRun().state, kDisplayStateOn);
  SetDisplay("Off");
  // The lock cannot be acquired here, so the run is recorded as not awake, but it does take place.
  EXPECT_EQ(NextRun(), (Run{"off", kDisplayStateOff, false}));
}

}  // namespace
}  // namespace rezaz
