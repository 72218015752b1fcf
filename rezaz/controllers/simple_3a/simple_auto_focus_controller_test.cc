/*
 * Drives the controller frame by frame against a simulated grey scene whose sharpest lens position
 * each test can move, then checks the AF state in the result and where the lens stands. A sweep
 * spans many frames, so the tests set a mode or trigger first, run a known number of frames and
 * judge the last one. Sharpness follows the lens, which closes the circle from the controller's
 * output back to its next input.
 */
#include "rezaz/controllers/simple_3a/simple_auto_focus_controller.h"

#include <cmath>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

namespace rezaz {
namespace {

// The sweep visits 21 positions at three frames each, two to settle and one to measure. That makes
// 63, and the rest covers its start and end.
constexpr int kFramesPerSweep = 65;
// Half of the sweep's step of 0.05, with a little room for rounding.
constexpr float kHalfStep = 0.026F;

class SimpleAutoFocusTest : public ::testing::Test {
 protected:
  void SetMode(uint8_t mode) { loop_.Set(ANDROID_CONTROL_AF_MODE, mode); }
  uint8_t Trigger(uint8_t trigger) { return StateOf(loop_.Trigger(ANDROID_CONTROL_AF_TRIGGER, trigger)); }
  static uint8_t StateOf(const ClosedLoop::Frame& frame) { return frame.Get(ANDROID_CONTROL_AF_STATE); }

  void ExpectAfter(int frames, uint8_t state, float position) {
    const ClosedLoop::Frame& frame = loop_.Run(frames);
    EXPECT_EQ(StateOf(frame), state);
    EXPECT_NEAR(frame.lens_position, position, kHalfStep);
  }

  LogCapture log_;
  // Must stay above the loop, which takes its address: members are destroyed in reverse order, so
  // the loop goes first.
  SimpleAutoFocusController controller_{std::make_unique<AfStateMachine>(), std::make_unique<SimpleCdafAlgorithm>()};
  ClosedLoop loop_{{.af = &controller_, .scene = "grey"}};
};

TEST_F(SimpleAutoFocusTest, ContinuousFocusFindsThePeakOnEitherSideAndStaysOnIt) {
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE);
  for (const float peak : {0.3F, 0.8F}) {
    loop_.SetSharpestPosition(peak);
    ExpectAfter(kFramesPerSweep + 15, ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED, peak);
    // Frame by frame, because ExpectAfter() looks only at the last frame it runs and would miss a
    // short relapse into scanning.
    for (int i = 0; i < 15; ++i) ExpectAfter(1, ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED, peak);
  }
  EXPECT_EQ(Trigger(ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
  // The lock must hold although the image is now blurred; in the loop above the same change
  // started a new sweep.
  loop_.SetSharpestPosition(0.3F);
  ExpectAfter(15, ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED, 0.8F);
}

TEST_F(SimpleAutoFocusTest, TriggeredFocusWaitsForItsTriggerAndForgetsACancelledSweep) {
  SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
  loop_.SetSharpestPosition(0.8F);
  ExpectAfter(4, ANDROID_CONTROL_AF_STATE_INACTIVE, 1);
  EXPECT_EQ(Trigger(ANDROID_CONTROL_AF_TRIGGER_CANCEL), ANDROID_CONTROL_AF_STATE_INACTIVE);
  EXPECT_EQ(Trigger(ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN);
  // About eight positions into the sweep, so already past 0.1. Were it resumed after the cancel
  // instead of started afresh, it could not find the next peak.
  loop_.Run(25);
  EXPECT_EQ(Trigger(ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN);
  EXPECT_EQ(Trigger(ANDROID_CONTROL_AF_TRIGGER_CANCEL), ANDROID_CONTROL_AF_STATE_INACTIVE);

  loop_.SetSharpestPosition(0.1F);
  Trigger(ANDROID_CONTROL_AF_TRIGGER_START);
  ExpectAfter(kFramesPerSweep, ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED, 0.1F);
}

TEST_F(SimpleAutoFocusTest, AManualDistanceComesBackInTheResultWhateverTheRequestSaysOfTheLens) {
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO);
  ASSERT_EQ(StateOf(loop_.Step()), ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN);
  SetMode(ANDROID_CONTROL_AF_MODE_OFF);
  loop_.Set(ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE, 10.0F);

  // Distances are in diopters, and those outside 0 to 10 end at the nearer limit, NaN at infinity.
  // Half the diopters is not quite half the travel: at 4 mm a thin lens extends by 0.0204 of its
  // focal length for 5 diopters and by 0.0417 for 10, hence 1 - 0.49 = 0.51.
  const struct {
    float asked;
    float position;
    float reported;
  } cases[] = {{0, 1, 0}, {10, 0, 10}, {5, 0.51F, 5}, {20, 0, 10}, {-1, 1, 0}, {NAN, 1, 0}};
  // Only the first is usable. The others must give the same positions, so they cannot be allowed
  // into the lens formula.
  for (const float focal_length : {4.0F, 0.0F, -1.0F, 500.0F, NAN}) {
    loop_.Set(ANDROID_LENS_FOCAL_LENGTH, focal_length);
    for (const auto& [asked, position, reported] : cases) {
      loop_.Set(ANDROID_LENS_FOCUS_DISTANCE, asked);
      const ClosedLoop::Frame& frame = loop_.Run(2);
      EXPECT_NEAR(*frame.af.lens_position, position, 0.001) << asked;
      EXPECT_NEAR(frame.Get<float>(ANDROID_LENS_FOCUS_DISTANCE), reported, 0.001) << asked;
      EXPECT_EQ(StateOf(frame), ANDROID_CONTROL_AF_STATE_INACTIVE);
    }
  }
}

TEST_F(SimpleAutoFocusTest, TheDebugOverrideHoldsTheLensAndAFlushForgetsTheRest) {
  // A second context beside the loop's own. Flushing it clears the focus state that both share.
  ASSERT_OK_AND_ASSIGN(const auto context, controller_.ConfigureForSession({}, {}));
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO);
  {
    const platform::ScopedProperty position("vendor.camera.debug.af_lens_position_override", "0.25");
    ExpectAfter(35, ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED, 0.25F);
  }
  // Thirty frames are less than a sweep, so the flush below arrives in the middle of one.
  ASSERT_EQ(StateOf(loop_.Run(30)), ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN);

  ASSERT_OK(context->Flush());
  AfInput input;
  ASSERT_OK_AND_ASSIGN(auto results, context->Process(input, {}, nullptr, nullptr));
  // With the modes and the sweep forgotten and no new request, no lens move is asked for.
  EXPECT_EQ(results.at(0).lens_position, std::nullopt);
  SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
  ExpectAfter(4, ANDROID_CONTROL_AF_STATE_INACTIVE, 1);
}

}  // namespace
}  // namespace rezaz
