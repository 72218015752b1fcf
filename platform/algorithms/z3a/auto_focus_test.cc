// What needs phase detection or several lenses; focus_loop_test.cc has the rest.
#include "platform/algorithms/z3a/auto_focus.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/algorithms/z3a/focus_camera_test_util.h"

namespace rezaz::z3a {
namespace {

class AutoFocusTest : public ::testing::Test {
 protected:
  const std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_lens_ = std::make_shared<LeadLens<AutoFocus::Focus>>();
  FocusCamera wide_{1, 10, lead_lens_};
  FocusCamera tele_{2, 5, lead_lens_};
};

TEST_F(AutoFocusTest, SingleOddFramesStartNoSearch) {
  wide_.CountScanFrames(60);
  wide_.is_phase_sure = false;
  for (int i = 0; i < 20; ++i) {
    wide_.detail = 2;
    EXPECT_EQ(wide_.CountScanFrames(1), 0);
    wide_.detail = 1;
    EXPECT_EQ(wide_.CountScanFrames(10), 0);
  }
}

// Heat and wear do that.
TEST_F(AutoFocusTest, PhaseDetectionThatIsAlwaysALittleOffStartsNoSearchInASceneThatStays) {
  for (const float error : {-1.0F, 0.7F, 1.0F}) {
    SCOPED_TRACE(error);
    FocusCamera camera(3, 10, lead_lens_);
    camera.phase_error = error;
    camera.CountScanFrames(100);
    EXPECT_EQ(camera.CountScanFrames(100), 0);
    EXPECT_NEAR(camera.diopters(), camera.subject_diopters, 0.3);
    camera.subject_diopters = 5;
    camera.CountScanFrames(100);
    EXPECT_NEAR(camera.diopters(), camera.subject_diopters, 0.3);
  }
}

TEST_F(AutoFocusTest, PhaseDetectionThatLeadsAstrayDoesNotKeepTheSearchGoing) {
  for (const float error : {-1.5F, 2.0F, 4.0F}) {
    SCOPED_TRACE(error);
    FocusCamera camera(3, 10, lead_lens_);
    camera.phase_slope = 2.5F;
    camera.phase_error = error;
    camera.CountScanFrames(100);
    EXPECT_EQ(camera.CountScanFrames(300), 0);
    EXPECT_NEAR(camera.diopters(), camera.subject_diopters, 0.3);
  }
}

TEST_F(AutoFocusTest, ASubjectThatMovesInTheLastMomentOfASearchIsFollowedThoughTheContrastStays) {
  wide_.detail = 0;
  wide_.noise = 1;
  for (int frames = 1; frames < 30; ++frames) {
    SCOPED_TRACE(frames);
    wide_.subject_diopters = 6;
    wide_.CountScanFrames(100);
    wide_.subject_diopters = 2;
    wide_.CountScanFrames(frames);
    wide_.subject_diopters = 3;
    wide_.CountScanFrames(100);
    EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.7);
  }
}

TEST_F(AutoFocusTest, ALensThatCannotFocusNeverSearches) {
  FocusCamera fixed(3, 0, lead_lens_);
  for (const float subject : {1.0F, 5.0F, 0.0F}) {
    fixed.subject_diopters = subject;
    EXPECT_EQ(fixed.CountScanFrames(30), 0);
  }
  EXPECT_EQ(fixed.Step(ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
}

TEST_F(AutoFocusTest, FramesThatExposureHasFoundTooBrightDoNotShowAnotherSubject) {
  wide_.CountScanFrames(60);
  wide_.overexposure = 1.2;
  wide_.detail = 0.1F;
  EXPECT_EQ(wide_.CountScanFrames(10), 0);
}

TEST_F(AutoFocusTest, FocusesAlsoWhereTheSensorNeverGetsAsDarkAsExposureWants) {
  wide_.overexposure = 2;
  for (const bool is_phase_sure : {true, false}) {
    SCOPED_TRACE(is_phase_sure);
    wide_.is_phase_sure = is_phase_sure;
    wide_.subject_diopters += 3;
    EXPECT_LT(wide_.CountScanFrames(100), 60);
    EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.3);
  }
}

TEST_F(AutoFocusTest, WhateverMovesDuringASearchFocusIsRightInTheEndAndAfterTheNextOne) {
  for (const auto [from, to] : {std::pair(5.0F, 0.0F), {1, 5}, {1, 8}, {9.8F, 13}, {13, 9.8F}}) {
    for (int frames = 1; frames < 30; ++frames) {
      SCOPED_TRACE(testing::Message() << "from " << from << " to " << to << " after " << frames << " frames");
      wide_.subject_diopters = from;
      wide_.CountScanFrames(frames);
      wide_.subject_diopters = to;
      wide_.CountScanFrames(100);
      EXPECT_NEAR(wide_.diopters(), std::min(to, 10.0F), 0.3);
      EXPECT_EQ(wide_.Step(ANDROID_CONTROL_AF_TRIGGER_START),
                to < 10 ? ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED : ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED);
      wide_.Step(ANDROID_CONTROL_AF_TRIGGER_CANCEL);
    }
  }
}

TEST_F(AutoFocusTest, ASubjectThatWalksAwayIsInFocusSoonAfterItStands) {
  for (int frames = 10; frames < 100; ++frames) {
    SCOPED_TRACE(frames);
    wide_.subject_diopters = 3;
    wide_.CountScanFrames(100);
    for (int i = 1; i <= frames; ++i) {
      wide_.subject_diopters = std::lerp(3.0F, 1.0F, static_cast<float>(i) / frames);
      wide_.Step();
    }
    wide_.CountScanFrames(100);
    EXPECT_NEAR(wide_.diopters(), 1, 0.3);
  }
}

TEST_F(AutoFocusTest, SaysFocusedOnlyOfASubjectThatIsThere) {
  for (const bool is_phase_sure : {true, false}) {
    for (int frames = 30; frames < 130; ++frames) {
      SCOPED_TRACE(testing::Message() << frames << " frames, phase detection " << is_phase_sure);
      FocusCamera camera(3, 10, lead_lens_);
      camera.is_phase_sure = is_phase_sure;
      int blurred = 0;
      for (int i = 0; i < frames + 100; ++i) {
        camera.subject_diopters = std::lerp(6.0F, 1.0F, std::min(1.0F, static_cast<float>(i) / frames));
        const bool is_focused = camera.Step() == ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
        const bool is_blurred = std::abs(camera.diopters() - camera.subject_diopters) > 0.5F;
        blurred = is_focused && is_blurred ? blurred + 1 : 0;
        EXPECT_LT(blurred, 12) << "at frame " << i;
      }
    }
  }
}

TEST_F(AutoFocusTest, AnotherRegionWaitsTwoSecondsAtMostForASubjectThatKeepsMoving) {
  int waiting = 0;
  for (int frames = 0; frames < 200 && waiting < 60; ++frames) {
    wide_.subject_diopters = 4 + 3 * std::sin(frames / 4.0F);
    const bool searches = wide_.CountScanFrames(1) > 0;
    if (waiting > 0 && !searches) break;
    if (frames < 50 || !searches) continue;
    wide_.parsed_af->touch_region = MeteringRegion{RectF(0, 0, 400, 400), /*weight=*/1};
    ++waiting;
  }
  EXPECT_GT(waiting, 0);
  EXPECT_LT(waiting, 60);
}

// As water does, a flickering screen, or noise in the dark.
TEST_F(AutoFocusTest, ASubjectThatNeverLooksTheSameKeepsTheLensBusyForSomeSecondsAtMost) {
  for (const int period : {2, 3, 4, 7}) {
    for (const bool is_phase_sure : {true, false}) {
      SCOPED_TRACE(testing::Message() << period << ", phase detection " << is_phase_sure);
      FocusCamera camera(3, 10, lead_lens_);
      camera.is_phase_sure = is_phase_sure;
      for (int frames = 0, scans = 0; frames < 600; ++frames) {
        camera.detail = frames / period % 2 == 0 ? 1 : 0.7F;
        scans = camera.CountScanFrames(1) > 0 ? scans + 1 : 0;
        ASSERT_LT(scans, 150) << frames;
      }
    }
  }
}

TEST_F(AutoFocusTest, LeavesThatSwayStartFewSearches) {
  for (const auto& [sway, frames_a_radian] : {std::pair(0.2F, 5), {0.3F, 9}, {0.4F, 30}}) {
    SCOPED_TRACE(sway);
    FocusCamera camera(3, 10, lead_lens_);
    camera.is_phase_sure = false;
    int scans = 0;
    for (int frames = 0; frames < 3000; ++frames) {
      camera.detail = 1 + sway * std::sin(1.0F * frames / frames_a_radian);
      scans += camera.CountScanFrames(1);
    }
    EXPECT_LT(scans, 500);
  }
}

TEST_F(AutoFocusTest, LeavesThatSwaySlowlyStartFewSearchesInSlowMotion) {
  wide_.is_phase_sure = false;
  wide_.frame_duration = Seconds(1) / 240;
  int scans = 0;
  for (int frames = 0; frames < 4800; ++frames) {
    wide_.detail = 1 + 0.3F * std::sin(frames / 80.0F);
    scans += wide_.CountScanFrames(1);
  }
  EXPECT_LT(scans, 150);
}

TEST_F(AutoFocusTest, NoiseToEitherSideStartsNoSearch) {
  wide_.CountScanFrames(60);
  for (int frames = 0; frames < 300; ++frames) {
    wide_.detail = frames % 2 == 0 ? 1.3F : 0.7F;
    wide_.phase_error = frames % 2 == 0 ? 1 : -1;
    EXPECT_EQ(wide_.CountScanFrames(1), 0) << frames;
  }
}

TEST_F(AutoFocusTest, AContrastThatSwaysALittleStartsNoSearch) {
  for (int frames = 0; frames < 300; ++frames) {
    wide_.detail = 1 + 0.08F * std::sin(frames / 6.0F);
    const int scans = wide_.CountScanFrames(1);
    if (frames > 60) EXPECT_EQ(scans, 0) << frames;
  }
}

// As a child that plays, or a film on a screen.
TEST_F(AutoFocusTest, WhoChangesEveryThreeSecondsStartsNoSearchAfterAMinute) {
  wide_.is_phase_sure = false;
  for (int frames = 0; frames < 5000; ++frames) {
    wide_.detail = frames / 90 % 2 == 0 ? 1 : 0.7F;
    const int scans = wide_.CountScanFrames(1);
    if (frames > 1800) ASSERT_EQ(scans, 0) << frames;
  }
}

TEST_F(AutoFocusTest, WhoLeansToAndFroIsInFocusSoonHoweverOften) {
  wide_.is_phase_sure = false;
  wide_.depth_of_detail = 0.4F;
  for (int i = 0; i < 60; ++i) {
    wide_.subject_diopters = i % 2 == 0 ? 2 : 2.35F;
    wide_.CountScanFrames(150);
    EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.2) << i;
  }
}

TEST_F(AutoFocusTest, WhoHasPlayedForAnHourAndThenStepsAwayIsInFocusAfterSomeSeconds) {
  wide_.is_phase_sure = false;
  for (int frames = 0; frames < 100'000; ++frames) {
    wide_.detail = 1 + 0.3F * std::sin(frames / 300.0F) + 0.1F * std::sin(frames / 1100.0F);
    wide_.Step();
  }
  wide_.subject_diopters += 0.6F;
  wide_.CountScanFrames(450);
  EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.3);
}

// Nights have seven frames a second, and slow motion has 240.
TEST_F(AutoFocusTest, WhoHasShownAllLooksAndThenStepsAwayIsInFocusAfterSomeSeconds) {
  for (const int frames_a_second : {7, 30, 240}) {
    SCOPED_TRACE(frames_a_second);
    FocusCamera camera(3, 10, lead_lens_);
    camera.frame_duration = Seconds(1) / frames_a_second;
    camera.is_phase_sure = false;
    for (const float detail : {1.0F, 0.8F, 0.65F, 0.5F, 1.0F}) {
      camera.detail = detail;
      camera.CountScanFrames(30 + 4 * frames_a_second);
    }
    camera.subject_diopters += 0.6F;
    camera.CountScanFrames(30 + 2 * frames_a_second);
    EXPECT_NEAR(camera.diopters(), camera.subject_diopters, 0.3);
  }
}

TEST_F(AutoFocusTest, ATriggerLocksASubjectThatSwingsInTwoSeconds) {
  for (int period = 20; period < 120; period += 5) {
    SCOPED_TRACE(period);
    FocusCamera camera(3, 10, lead_lens_);
    uint8_t state = ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
    for (int i = 0; i < 60 && state == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN; ++i) {
      camera.subject_diopters = 3 + std::sin(6.28F * i / period);
      state = camera.Step(ANDROID_CONTROL_AF_TRIGGER_START);
    }
    EXPECT_EQ(state, ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
  }
}

TEST_F(AutoFocusTest, ASubjectNearerThanTheLensCanFocusEndsTheSearchSoonAndIsNotInFocus) {
  wide_.subject_diopters = 13;
  EXPECT_LT(wide_.CountScanFrames(100), 40);
  EXPECT_NEAR(wide_.diopters(), 10, 0.1);
  wide_.subject_diopters = 14;
  EXPECT_EQ(wide_.CountScanFrames(20), 0) << "a search can't bring it into reach";
  EXPECT_EQ(wide_.Step(ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED);
}

TEST_F(AutoFocusTest, WhereNothingHasContrastTheLaserTellsTheDistance) {
  wide_.is_phase_sure = false;
  wide_.detail = 0;
  for (const float light : {1.0F, 0.0F}) {
    wide_.light = light;
    for (const float seen : {0.0F, 2.0F, 8.0F, 13.0F}) {
      SCOPED_TRACE(testing::Message() << seen << " in light " << light);
      wide_.laser_diopters = seen;
      wide_.CountScanFrames(100);
      if (seen > 0) EXPECT_NEAR(wide_.diopters(), std::min(seen, 10.0F), 0.1);
      EXPECT_EQ(wide_.Step(ANDROID_CONTROL_AF_TRIGGER_START), seen == 2 || seen == 8
                                                                  ? ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED
                                                                  : ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED);
      wide_.Step(ANDROID_CONTROL_AF_TRIGGER_CANCEL);
    }
  }
}

TEST_F(AutoFocusTest, TheLaserIsHeardWheneverASubjectComesAsMuchNearerAsBefore) {
  wide_.is_phase_sure = false;
  wide_.detail = 0;
  for (const float seen : {1.0F, 2.0F, 3.0F, 4.0F}) {
    wide_.laser_diopters = seen;
    wide_.CountScanFrames(100);
    EXPECT_NEAR(wide_.diopters(), seen, 0.1);
  }
}

TEST_F(AutoFocusTest, TheLaserIsHeardAfterATapOnTheMiddleAndByALensThatTakesOver) {
  for (FocusCamera* camera : {&wide_, &tele_}) {
    camera->is_phase_sure = false;
    camera->detail = 0;
    camera->laser_diopters = 1;
  }
  wide_.CountScanFrames(100);
  wide_.parsed_af->touch_region = MeteringRegion{RectF(1900, 1400, 2100, 1600), /*weight=*/1};
  EXPECT_EQ(wide_.CountScanFrames(20), 0);
  wide_.laser_diopters = 0;
  EXPECT_EQ(wide_.CountScanFrames(20), 0) << "nothing can be found where it sees nothing";
  wide_.laser_diopters = 3;
  wide_.CountScanFrames(100);
  EXPECT_NEAR(wide_.diopters(), 3, 0.1);

  tele_.laser_diopters = 3;
  tele_.Step(/*lead=*/2, /*last_lead=*/1);
  EXPECT_EQ(tele_.CountScanFrames(20), 0);
  tele_.laser_diopters = 1;
  tele_.CountScanFrames(100);
  EXPECT_NEAR(tele_.diopters(), 1, 0.1);
}

TEST_F(AutoFocusTest, TheLaserTellsASubjectThatIsElsewhereButLooksNoLessSharp) {
  wide_.is_phase_sure = false;
  wide_.laser_diopters = wide_.subject_diopters;
  wide_.CountScanFrames(100);
  wide_.subject_diopters = wide_.laser_diopters = 3;
  wide_.detail = 2;
  wide_.CountScanFrames(100);
  EXPECT_NEAR(wide_.diopters(), 3, 0.3);
}

TEST_F(AutoFocusTest, WhoWalksThroughTheLasersViewBesideTheSubjectStartsOneSearchAtMost) {
  wide_.CountScanFrames(100);
  int scans = 0;
  for (int frames = 0; frames < 600; ++frames) {
    wide_.laser_diopters = frames % 60 < 20 ? 4 : wide_.subject_diopters;
    scans += wide_.CountScanFrames(1);
  }
  EXPECT_LT(scans, 40);
}

TEST_F(AutoFocusTest, ALaserThatSeesTheBackgroundStartsNoSearchWherePhaseDetectionIsSure) {
  FocusCamera without_laser(3, 10, lead_lens_);
  wide_.laser_diopters = 0.5F;
  for (const float subject : {2.0F, 4.0F, 3.0F, 6.0F}) {
    wide_.subject_diopters = without_laser.subject_diopters = subject;
    EXPECT_EQ(wide_.CountScanFrames(100), without_laser.CountScanFrames(100));
  }
}

// As in a dim room. From where the lens is, the other subject has as much contrast as the first.
TEST_F(AutoFocusTest, PhaseDetectionThatIsSeldomSureTellsOfAnotherSubject) {
  const auto play = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
      wide_.is_phase_sure = i % 3 == 0;
      wide_.CountScanFrames(1);
    }
  };
  const auto contrast = [&] {
    return 0.2F + 1 / (1 + std::pow((wide_.diopters() - wide_.subject_diopters) / wide_.depth_of_detail, 2.0F));
  };
  play(600);
  const float contrast_before = contrast();
  wide_.subject_diopters += 1;
  wide_.detail = contrast_before / contrast();
  play(90);
  EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.3);
}

// Phase detection tells whole dioptres, and the other subject has as much contrast as the first had.
TEST_F(AutoFocusTest, TheLaserTellsOfASubjectThatIsHalfADioptreAway) {
  wide_.laser_diopters = wide_.subject_diopters;
  wide_.CountScanFrames(100);
  wide_.laser_diopters = wide_.subject_diopters += 0.5F;
  wide_.detail = 1.4F;
  wide_.CountScanFrames(50);
  EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.2);
}

TEST_F(AutoFocusTest, AHandThatLeavesDuringItsSearchIsNoticedWhenItComesAgain) {
  wide_.is_phase_sure = false;
  for (int frames = 10; frames < 60; ++frames) {
    SCOPED_TRACE(frames);
    wide_.subject_diopters = 1;
    wide_.CountScanFrames(150);
    wide_.subject_diopters = 5;
    wide_.CountScanFrames(frames);
    wide_.subject_diopters = 1;
    wide_.CountScanFrames(150);
    wide_.subject_diopters = 5;
    wide_.CountScanFrames(150);
    EXPECT_NEAR(wide_.diopters(), 5, 0.3);
  }
}

TEST_F(AutoFocusTest, AFingerOnTheLensLeavesTheSubjectInFocus) {
  wide_.is_phase_sure = false;
  for (int i = 0; i < 3; ++i) {
    for (const bool is_covered : {false, true}) {
      wide_.detail = is_covered ? 0 : 1;
      wide_.CountScanFrames(100);
      EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.3);
      EXPECT_EQ(wide_.Step(ANDROID_CONTROL_AF_TRIGGER_START),
                is_covered ? ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED : ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
      wide_.Step(ANDROID_CONTROL_AF_TRIGGER_CANCEL);
    }
  }
}

TEST_F(AutoFocusTest, FocusesAlsoWhenTheStatisticsComeLate) {
  wide_.is_phase_sure = false;
  wide_.has_statistics = false;
  wide_.CountScanFrames(300);
  wide_.has_statistics = true;
  wide_.CountScanFrames(100);
  EXPECT_NEAR(wide_.diopters(), wide_.subject_diopters, 0.3);
}

TEST_F(AutoFocusTest, ALensThatTakesOverIsInFocusOnlyWhereItCanReach) {
  for (const float subject : {3.0F, 8.0F}) {
    SCOPED_TRACE(subject);
    wide_.subject_diopters = tele_.subject_diopters = subject;
    wide_.CountScanFrames(100);
    tele_.Step(/*lead=*/2, /*last_lead=*/1);
    tele_.CountScanFrames(60);
    EXPECT_NEAR(tele_.diopters(), std::min(subject, 5.0F), 0.3);
    EXPECT_EQ(tele_.Step(ANDROID_CONTROL_AF_TRIGGER_START),
              subject < 5 ? ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED : ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED);
    wide_.Step(/*lead=*/1, /*last_lead=*/2, ANDROID_CONTROL_AF_TRIGGER_CANCEL);
  }
}

// The laser sees the background, and the last that phase detection was sure of was noise.
TEST_F(AutoFocusTest, ALensThatTakesOverInADimRoomSearchesForNothing) {
  wide_.laser_diopters = tele_.laser_diopters = 0.5F;
  wide_.CountScanFrames(100);
  wide_.phase_error = 1;
  wide_.CountScanFrames(1);
  wide_.is_phase_sure = tele_.is_phase_sure = false;
  for (int i = 0; i < 10; ++i) {
    wide_.Step();
    tele_.Step(/*lead=*/1, /*last_lead=*/1);
  }
  tele_.Step(/*lead=*/2, /*last_lead=*/1);
  EXPECT_EQ(tele_.CountScanFrames(100), 0);
}

TEST_F(AutoFocusTest, ALensThatCanReachTheSubjectDoesNotStayWhereAnotherOneEnded) {
  wide_.subject_diopters = tele_.subject_diopters = 9;
  wide_.is_phase_sure = tele_.is_phase_sure = false;
  tele_.CountScanFrames(100);
  EXPECT_NEAR(tele_.diopters(), 5, 0.1);
  wide_.Step(/*lead=*/1, /*last_lead=*/2);
  wide_.CountScanFrames(100);
  EXPECT_NEAR(wide_.diopters(), 9, 0.3);
}

}  // namespace
}  // namespace rezaz::z3a
