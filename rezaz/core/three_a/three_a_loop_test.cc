/*
 * Checks the 3A nodes by what comes out of the closed loop: the level of the simulated picture,
 * the gains and the states reported to the application. Tests change the light or the settings
 * between runs and let the loop settle again. Results come back as references to one object that
 * each run overwrites, so values needed later are copied first. The preflash tests share a fixture
 * that starts in near darkness with automatic flash.
 */
#include "rezaz/core/three_a/test_support/three_a_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

using Preflash = AeFlashResult::Preflash;
using Result = ThreeALoop::Result;
using testing::ElementsAre;

// Mean over the four pixels of a Bayer cell, not the level of green that a result holds.
constexpr float kTargetLevel = 6000;
// Two seconds at the 30 frames a second of the default settings, if a batch is one frame.
constexpr int kSettlingRequests = 60;

// The states on the way, each once.
std::vector<int> RunUntilSettled(ThreeALoop& loop) {
  std::vector<int> states;
  for (int i = 0; i < kSettlingRequests; ++i) {
    const int state = loop.Run().ae_state();
    // Drops repeats in a row only, so a state that comes back is listed again: converged,
    // searching, searching, converged gives three entries.
    if (states.empty() || states.back() != state) states.push_back(state);
  }
  return states;
}

// Runs one more request to look at, so the loop must have settled before.
void ExpectSettled(ThreeALoop& loop) {
  const Result& result = loop.Run();
  EXPECT_EQ(result.ae_state(), ANDROID_CONTROL_AE_STATE_CONVERGED);
  EXPECT_EQ(result.awb_state(), ANDROID_CONTROL_AWB_STATE_CONVERGED);
  // Green counts twice. With red 0.63 and blue 0.42 the mean is 3.05 / 4 = 0.7625 of green, so
  // green should settle near 7870 for a mean of 6000.
  const float mean = result.level * (2 + loop.light.red + loop.light.blue) / 4;
  EXPECT_NEAR(mean, kTargetLevel, 0.2 * kTargetLevel);
  // White balance must undo the tint: red at 0.63 of green needs a gain of about 1.59.
  EXPECT_NEAR(result.gains.r * loop.light.red, 1, 0.05);
  EXPECT_NEAR(result.gains.b * loop.light.blue, 1, 0.05);
}

TEST(ThreeALoopTest, FollowsTheLightInEveryShapeOfGraphWithoutAWarning) {
  const ThreeALoop::Options kShapes[] = {
      {}, {.decider = true}, {.batch_size = 2}, {.batch_size = 2, .decider = true}, {.device = {.window = {true, 3}}}};
  for (const ThreeALoop::Options& options : kShapes) {
    // The index in kShapes, 0 to 4, to tell which shape failed.
    SCOPED_TRACE(&options - kShapes);
    ThreeALoop loop(options);
    // Begins after the loop is built, so what the nodes log while they are made and started does
    // not count.
    const LogCapture log(android::base::WARNING);
    loop.light = {.lux = 1600, .red = 0.63F, .blue = 0.42F};
    const float level = loop.Run(kSettlingRequests).level;
    ExpectSettled(loop);

    loop.light.lux = 100;
    // The first request is still exposed by statistics of the old light, hence the converged state
    // at the front.
    EXPECT_THAT(RunUntilSettled(loop),
                ElementsAre(ANDROID_CONTROL_AE_STATE_CONVERGED, ANDROID_CONTROL_AE_STATE_SEARCHING,
                            ANDROID_CONTROL_AE_STATE_CONVERGED));
    // A sixteenth of the light must end at the same level, so exposure time and gain together have
    // to grow about 16 times.
    EXPECT_NEAR(loop.Run().level, level, 0.1 * level);

    loop.Flush();
    loop.light = {.lux = 1600, .red = 0.45F, .blue = 0.65F};
    loop.Run(kSettlingRequests);
    ExpectSettled(loop);
    EXPECT_EQ(log.text(), "");
  }
}

TEST(ThreeALoopTest, TheSimpleAlgorithmsSettleToo) {
  ThreeALoop loop({.device = {.simple_algorithms = true}});
  const float level = loop.Run(kSettlingRequests).level;
  // Checks the level alone, and with a wider margin than the test above: four times the light may
  // move it by a quarter.
  loop.light.lux *= 4;
  EXPECT_NEAR(loop.Run(kSettlingRequests).level, level, 0.25 * level);
}

TEST(ThreeALoopTest, EachManualRequestGetsItsOwnValues) {
  ThreeALoop loop({});
  loop.Set(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_OFF});
  loop.Set(ANDROID_CONTROL_AWB_MODE, uint8_t{ANDROID_CONTROL_AWB_MODE_OFF});
  loop.Set(ANDROID_COLOR_CORRECTION_MODE, uint8_t{ANDROID_COLOR_CORRECTION_MODE_TRANSFORM_MATRIX});
  loop.Set(ANDROID_SENSOR_SENSITIVITY, 200);
  for (int i = 0; i < 6; ++i) {
    // Time and red gain change with each request, so a value that comes a request late or stays
    // from the one before fails at once.
    const int64_t time = i % 2 == 0 ? 5'000'000 : 10'000'000;
    loop.Set(ANDROID_SENSOR_EXPOSURE_TIME, time);
    loop.Set(ANDROID_COLOR_CORRECTION_GAINS, std::array{1.0F + i, 1.0F, 1.0F, 2.0F});
    const Result& result = loop.Run();
    EXPECT_EQ(result.exposure.exposure_time_ns, time);
    // Sensitivity 200 stands for twice the base gain, so 100 is a gain of 1 here.
    EXPECT_EQ(result.exposure.total_gain, 2);
    EXPECT_EQ(result.gains.r, 1 + i);
    EXPECT_EQ(result.ae_state(), ANDROID_CONTROL_AE_STATE_INACTIVE);
  }
}

TEST(ThreeALoopTest, CompensationCountsAndLocksHoldFromTheirOwnRequestOn) {
  ThreeALoop loop({});
  const float level = loop.Run(kSettlingRequests).level;
  loop.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 6);
  // A copy, since the runs below overwrite the object that Run refers to.
  const Result before = loop.Run(kSettlingRequests);
  // Six steps are expected to double the level, which makes a step a sixth of a stop.
  EXPECT_NEAR(before.level / level, 2, 0.3);
  EXPECT_EQ(before.Get<int32_t>(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION), 6);
  // Get returns the first entry of a tag, here the lower end of the range.
  EXPECT_EQ(before.Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE), 30);

  loop.Set(ANDROID_CONTROL_AE_LOCK, uint8_t{ANDROID_CONTROL_AE_LOCK_ON});
  loop.Set(ANDROID_CONTROL_AWB_LOCK, uint8_t{ANDROID_CONTROL_AWB_LOCK_ON});
  // Changes together with the locks, so the very first locked request must already ignore it.
  // Fields not named go back to their defaults.
  loop.light = {.lux = 100, .red = 0.7F};
  for (int i = 0; i < 10; ++i) {
    const Result& result = loop.Run();
    EXPECT_EQ(result.ae_state(), ANDROID_CONTROL_AE_STATE_LOCKED);
    EXPECT_EQ(result.awb_state(), ANDROID_CONTROL_AWB_STATE_LOCKED);
    EXPECT_EQ(result.exposure.exposure_time_ns, before.exposure.exposure_time_ns);
    EXPECT_EQ(result.gains.r, before.gains.r);
  }
}

TEST(ThreeALoopTest, WhatASensorsTestPatternHidesIsNotTakenForWellExposed) {
  ThreeALoop loop({});
  loop.Run(kSettlingRequests);
  loop.Set(ANDROID_SENSOR_TEST_PATTERN_MODE, int32_t{ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS});
  // CameraNode knows nothing of test patterns and goes on measuring the wall; the state must hold
  // all the same.
  EXPECT_EQ(loop.Run(10).ae_state(), ANDROID_CONTROL_AE_STATE_CONVERGED);
  loop.light.lux *= 8;
  loop.Set(ANDROID_SENSOR_TEST_PATTERN_MODE, int32_t{ANDROID_SENSOR_TEST_PATTERN_MODE_OFF});
  // Unlike after a plain change of light, the first state must already be searching: what was
  // measured under the pattern may not vouch for the exposure.
  EXPECT_THAT(RunUntilSettled(loop),
              ElementsAre(ANDROID_CONTROL_AE_STATE_SEARCHING, ANDROID_CONTROL_AE_STATE_CONVERGED));
}

TEST(ThreeALoopTest, HostileSettingsAndLostStatisticsLeaveEveryRequestAnswered) {
  constexpr int32_t kMin = std::numeric_limits<int32_t>::min();
  constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
  // Settings pile up, since Set keeps the other tags: each entry is tried along with the latest
  // value of the others. The last three are sound again, one for each tag, so that the loop can
  // settle in the end.
  const std::pair<uint32_t, std::vector<int32_t>> kValues[] = {
      {ANDROID_CONTROL_AE_REGIONS, {300, 300, 100, 100, 1}},
      {ANDROID_CONTROL_AE_REGIONS, {kMin, kMin, kMax, kMax, kMax}},
      {ANDROID_SCALER_CROP_REGION, {kMax, kMax, kMax, kMax}},
      {ANDROID_SCALER_CROP_REGION, {0, 0, 0, 0}},
      {ANDROID_SCALER_CROP_REGION, {0, 0, 100}},
      {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {kMax, kMin}},
      {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {1, kMax}},
      {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {30, 30}},
      {ANDROID_CONTROL_AE_REGIONS, {0, 0, 0, 0, 0}},
      {ANDROID_SCALER_CROP_REGION, {0, 0, 512, 384}},
  };
  ThreeALoop loop({});
  // Not one of the named modes. Both stay set to the end, so settling is expected with them as
  // well.
  loop.Set(ANDROID_CONTROL_AE_MODE, uint8_t{200});
  loop.Set(ANDROID_CONTROL_AWB_MODE, uint8_t{200});
  for (const auto& [tag, values] : kValues) {
    loop.Set(tag, values);
    loop.Run(4);
  }
  loop.lose_statistics = true;
  // The light changes while no statistics arrive, so the old exposure no longer fits when they
  // come back.
  loop.light.lux = 100;
  loop.Run(10);

  loop.lose_statistics = false;
  loop.Run(kSettlingRequests);
  ExpectSettled(loop);
}

// At 2 lux the LED, with its 400, makes the scene about 200 times brighter, so lit and unlit
// exposures are easy to tell apart.
class PreflashTest : public testing::Test {
 protected:
  PreflashTest() {
    loop_.light.lux = 2;
    loop_.Set(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH});
  }

  // The trigger lasts for one request; RunWith then sets the tag to 0, which is idle.
  const Result& Trigger(uint8_t trigger = ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START) {
    return loop_.RunWith(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, trigger);
  }
  static const AeFlashResult& Flash(const Result& result) { return *result.ae_data->flash_result; }
  // Time and gain count alike for the level, so their product compares exposures however they are
  // split: 10 ms at gain 2 equals 20 ms at gain 1.
  static double Total(const Result& result) { return result.exposure.exposure_time_ns * result.exposure.total_gain; }

  ThreeALoop loop_{{}};
};

TEST_F(PreflashTest, MetersByItsLightAndKeepsThatExposureForTheStillAlone) {
  EXPECT_EQ(loop_.Run(20).ae_state(), ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED);
  const Result* result = &Trigger();
  EXPECT_EQ(result->Get<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER), ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START);
  EXPECT_THAT(Flash(*result).preflash_currents, ElementsAre(200));

  int lit_frames = 0;
  float lit_level = 0;
  double lit_exposure = 0;
  // Each pass checks the current result and copies its values before the next run overwrites it.
  // When the loop ends, they are those of the last lit frame, by which the still is judged.
  for (; result->ae_state() == ANDROID_CONTROL_AE_STATE_PRECAPTURE; result = &loop_.Run(), ++lit_frames) {
    ASSERT_EQ(Flash(*result).preflash_state, Preflash::kOn);
    lit_level = result->level;
    lit_exposure = Total(*result);
  }
  EXPECT_LT(lit_frames, 30);
  EXPECT_NEAR(lit_level, kTargetLevel, 0.4 * kTargetLevel);

  // With the LED off again the preview needs the long exposure for the dark.
  EXPECT_GT(Total(*result), 4 * lit_exposure);
  EXPECT_EQ(loop_.Run(10).ae_state(), ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED);
  // After ten unlit requests the still must return to the exposure found under the LED. RunWith
  // sets the intent to 0 afterwards.
  const Result& still = loop_.RunWith(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
  EXPECT_NEAR(Total(still) / lit_exposure, 1, 0.1);
  EXPECT_EQ(Flash(still).preflash_state, Preflash::kOver);
  EXPECT_THAT(Flash(still).main_flash_currents, ElementsAre(200));

  EXPECT_EQ(Flash(loop_.Run()).preflash_state, Preflash::kNone);
  EXPECT_GT(Total(loop_.Run(20)), 4 * lit_exposure);
}

TEST_F(PreflashTest, EndsWithACancelAFlushOrItsModeAndStaysOffInBrightLight) {
  loop_.Run(20);
  Trigger();
  // The cancel comes one request after the start, while the sequence is still under way.
  EXPECT_EQ(Flash(Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL)).preflash_state, Preflash::kNone);
  EXPECT_NE(loop_.Run().ae_state(), ANDROID_CONTROL_AE_STATE_PRECAPTURE);

  loop_.Run(20);
  EXPECT_EQ(Flash(Trigger()).preflash_state, Preflash::kOn);
  loop_.Flush();
  EXPECT_EQ(Flash(loop_.Run()).preflash_state, Preflash::kOver);  // the picture may come yet

  loop_.Run(20);
  const float unlit_gain = loop_.Run().exposure.total_gain;
  Trigger();
  // No still follows, so the exposure found under the LED is kept until the change of mode below
  // discards it.
  EXPECT_EQ(loop_.Run(40).ae_state(), ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED);
  loop_.Set(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_ON});
  EXPECT_FALSE(Flash(loop_.Run()).main_flash_required);
  EXPECT_NEAR(loop_.Run(20).exposure.total_gain, unlit_gain, 0.1 * unlit_gain);
  loop_.Set(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH});

  loop_.light.lux = 400;
  loop_.Run(kSettlingRequests);
  const Result& bright = Trigger();
  // Even without an LED the trigger must be answered with the precapture state, for which an
  // application waits.
  EXPECT_EQ(bright.ae_state(), ANDROID_CONTROL_AE_STATE_PRECAPTURE);
  EXPECT_EQ(Flash(bright).preflash_state, Preflash::kNone);
  EXPECT_FALSE(Flash(bright).main_flash_required);
}

}  // namespace
}  // namespace rezaz
