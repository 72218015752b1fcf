// The library's focus behind its proxy, over the simulated scene.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "rezaz/controllers/external_3a/library_controllers_test_util.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

namespace rezaz {
namespace {

using Frame = ClosedLoop::Frame;

constexpr uint8_t kInactive = ANDROID_CONTROL_AF_STATE_INACTIVE;
constexpr uint8_t kPassiveScan = ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
constexpr uint8_t kPassiveFocused = ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
constexpr uint8_t kActiveScan = ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN;
constexpr uint8_t kFocusedLocked = ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED;
constexpr uint8_t kNotFocusedLocked = ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED;

class FocusLoopTest : public ::testing::Test {
 protected:
  static uint8_t State(const Frame& frame) { return frame.Get(ANDROID_CONTROL_AF_STATE); }

  void SetMode(uint8_t mode) {
    loop_->Set(ANDROID_CONTROL_AF_MODE, mode);
    loop_->Step();
  }
  uint8_t Start() { return State(loop_->Trigger(ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AF_TRIGGER_START)); }
  uint8_t Cancel() { return State(loop_->Trigger(ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AF_TRIGGER_CANCEL)); }

  const Frame& FinishScan() {
    for (int i = 0; i < 100; ++i) {
      const Frame& frame = loop_->Step();
      if (State(frame) != kPassiveScan && State(frame) != kActiveScan) return frame;
    }
    ADD_FAILURE() << "The scan does not end";
    return loop_->Step();
  }

  LibraryControllers library_;
  std::optional<ClosedLoop> loop_{std::in_place, ClosedLoop::Options{.af = &library_.af}};
};

TEST_F(FocusLoopTest, ATriggerFindsThePeakFromEitherSideAndLocksThere) {
  SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
  for (const float sharpest : {0.33F, 0.78F, 0.0F, 1.0F}) {
    SCOPED_TRACE(sharpest);
    const float before = loop_->Step().lens_position;
    loop_->SetSharpestPosition(sharpest);
    EXPECT_EQ(loop_->Run(10).lens_position, before);
    EXPECT_EQ(Start(), kActiveScan);
    const int64_t first = loop_->Step().number;
    const Frame& frame = FinishScan();
    EXPECT_EQ(State(frame), kFocusedLocked);
    EXPECT_NEAR(frame.lens_position, sharpest, 0.02);
    EXPECT_LT(frame.number - first, 45);
  }
}

TEST_F(FocusLoopTest, ContinuousFocusFollowsTheSubjectUnlessLocked) {
  loop_->SetSharpestPosition(0.8F);
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE);
  EXPECT_NEAR(FinishScan().lens_position, 0.8, 0.02);
  for (int i = 0; i < 10; ++i) EXPECT_EQ(State(loop_->Step()), kPassiveFocused);

  loop_->SetSharpestPosition(0.5F);
  EXPECT_EQ(State(loop_->Run(4)), kPassiveFocused);
  EXPECT_EQ(State(loop_->Run(2)), kPassiveScan);
  EXPECT_NEAR(FinishScan().lens_position, 0.5, 0.02);

  EXPECT_EQ(Start(), kFocusedLocked);
  loop_->SetSharpestPosition(0.2F);
  EXPECT_NEAR(loop_->Run(12).lens_position, 0.5, 0.02);
  EXPECT_EQ(Cancel(), kPassiveScan);
  EXPECT_EQ(Start(), kPassiveScan) << "a picture waits for focus";
  const Frame& locked = FinishScan();
  EXPECT_EQ(State(locked), kFocusedLocked);
  EXPECT_NEAR(locked.lens_position, 0.2, 0.02);
}

TEST_F(FocusLoopTest, APictureInAnotherModeIsTakenAsThePreviewWasAndCostsNoSearch) {
  constexpr float kTouched = 0.6F;
  loop_->SetSharpestPosition(kTouched);
  SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
  Start();
  FinishScan();
  const float focused = loop_->Step().lens_position;
  for (const float sharpest : {kTouched, 0.2F}) {  // as it was, and after the phone was turned a little
    SCOPED_TRACE(sharpest);
    loop_->SetSharpestPosition(sharpest);
    loop_->Run(12);
    loop_->Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
    SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE);
    loop_->Set<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT, ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW);
    SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
    EXPECT_EQ(Cancel(), kInactive);
    for (int i = 0; i < 6; ++i) EXPECT_EQ(loop_->Step().lens_position, focused);
    EXPECT_EQ(Start(), sharpest == kTouched ? kFocusedLocked : kActiveScan);
  }
}

TEST_F(FocusLoopTest, ATriggerDoesNotLockWhatIsKnownToBeBlurred) {
  loop_->SetSharpestPosition(0.7F);
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE);
  FinishScan();
  for (int wait = 0; wait < 8; ++wait) {
    SCOPED_TRACE(wait);
    const float sharpest = wait % 2 == 0 ? 0.3F : 0.7F;
    loop_->SetSharpestPosition(sharpest);
    loop_->Run(wait);
    const uint8_t state = Start();
    EXPECT_EQ(state, wait < 5 ? kFocusedLocked : kPassiveScan);
    if (state == kPassiveScan) EXPECT_NEAR(FinishScan().lens_position, sharpest, 0.02);
    Cancel();
    loop_->Run(12);
    FinishScan();
  }
}

TEST_F(FocusLoopTest, ATouchIsNotJudgedByFramesThatStillMeasureThePlaceBefore) {
  loop_->SetSharpestPosition(0.4F);
  SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
  loop_->Run(5);
  loop_->Set(ANDROID_CONTROL_AF_REGIONS, std::array{20, 20, 80, 80, 1});
  loop_->alter_image = [](BayerImage& image) {  // a place with far more contrast
    for (size_t i = 0; i < image.pixels.size(); ++i) image.pixels[i] = i & 8 ? 20000 : 0;
  };
  Start();
  loop_->Run(ClosedLoop::kSensorDelay);
  loop_->alter_image = nullptr;
  EXPECT_NEAR(FinishScan().lens_position, 0.4, 0.02);
}

TEST_F(FocusLoopTest, ARegionThatKeepsMovingStartsASearchAndLetsItEnd) {
  loop_->SetSharpestPosition(0.8F);
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO);
  FinishScan();
  int scan_frames = 0;
  for (int x = 0; scan_frames < 100; x ^= 100, ++scan_frames) {
    loop_->Set(ANDROID_CONTROL_AF_REGIONS, std::array{x, 20, x + 60, 80, 1});
    if (State(loop_->Step()) != kPassiveScan) break;
  }
  EXPECT_GT(scan_frames, 0);
  EXPECT_LT(scan_frames, 100);
}

TEST_F(FocusLoopTest, ASubjectThatWalksThroughThePictureStaysInFocus) {
  loop_->SetSharpestPosition(0.8F);
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO);
  FinishScan();
  const auto measured_x = [&] { return loop_->Step().af.hw_pdaf_settings->rois.back().start_x; };
  const int32_t before = measured_x();
  for (int x = 226; x < 350; x += 15) {
    loop_->Set(ANDROID_CONTROL_AF_REGIONS, std::array{x, 150, x + 60, 230, 1});
    for (int i = 0; i < 5; ++i) EXPECT_EQ(State(loop_->Step()), kPassiveFocused);
  }
  EXPECT_GT(measured_x(), before + 100);
}

TEST_F(FocusLoopTest, SearchesOnceThereIsSomethingToSee) {
  loop_->SetSharpestPosition(0.4F);
  loop_->alter_image = [](BayerImage& image) { std::ranges::fill(image.pixels, 0); };
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE);
  FinishScan();
  loop_->alter_image = nullptr;
  loop_->Run(15);
  EXPECT_NEAR(FinishScan().lens_position, 0.4, 0.02);
}

TEST_F(FocusLoopTest, FocusesUnderLightThatJumpsInEveryFrame) {
  for (const float sharpest : {0.2F, 0.6F, 0.9F}) {
    SCOPED_TRACE(sharpest);
    loop_.emplace(ClosedLoop::Options{.ae = &library_.ae, .af = &library_.af});
    loop_->SetSharpestPosition(sharpest);
    SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
    Start();
    std::minstd_rand random;
    int frames = 0;
    for (; frames < 100 && State(loop_->Step()) == kActiveScan; ++frames) {
      loop_->SetLight(100.0F * (1 + random() % 8));
    }
    const Frame& frame = loop_->Step();
    EXPECT_EQ(State(frame), kFocusedLocked);
    EXPECT_NEAR(frame.lens_position, sharpest, 0.03);
  }
}

TEST_F(FocusLoopTest, FocusesWhileTheExposureSettles) {
  loop_.emplace(ClosedLoop::Options{.ae = &library_.ae, .af = &library_.af});
  loop_->SetLight(100);
  loop_->SetSharpestPosition(0.4F);
  SetMode(ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO);
  EXPECT_NEAR(FinishScan().lens_position, 0.4, 0.02);
}

// A preflash or a shadow says nothing about the subject, so the search mostly waits until the exposure has followed it.
// At worst, a deep shadow in the moment that decides makes it look at the sharpest places once more.
TEST_F(FocusLoopTest, AShortChangeOfLightDelaysASearchByLittleMoreThanASecond) {
  constexpr float kLight = 100;
  const auto count_frames = [&](int frames_before, float lux_for_ten_frames) {
    loop_.emplace(ClosedLoop::Options{.ae = &library_.ae, .af = &library_.af});
    loop_->SetLight(kLight);
    loop_->SetSharpestPosition(0.4F);
    loop_->Set(ANDROID_LENS_FOCUS_DISTANCE, 0.0F);
    SetMode(ANDROID_CONTROL_AF_MODE_OFF);
    loop_->Run(30);
    SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
    Start();
    loop_->Run(frames_before);
    loop_->SetLight(lux_for_ten_frames);
    loop_->Run(10);
    loop_->SetLight(kLight);
    const int64_t end = FinishScan().number;
    EXPECT_NEAR(loop_->Step().lens_position, 0.4, 0.02);
    return end;
  };
  for (const int before : {10, 18}) {
    const int64_t undisturbed = count_frames(before, kLight);
    for (const float lux : {3.0F, 25.0F, 400.0F, 6400.0F}) {
      EXPECT_LE(count_frames(before, lux), undisturbed + 35) << lux << " lux after " << before;
    }
  }
}

TEST_F(FocusLoopTest, WithoutDetailTheScanFailsWhereItBegan) {
  loop_->alter_image = [](BayerImage& image) { std::ranges::fill(image.pixels, 0); };
  SetMode(ANDROID_CONTROL_AF_MODE_MACRO);
  Start();
  const Frame& frame = FinishScan();
  EXPECT_EQ(State(frame), kNotFocusedLocked);
  EXPECT_EQ(frame.af.lens_position, 1);
}

TEST_F(FocusLoopTest, TriggersInEveryModeAndTheLensStopsWithTheScan) {
  const struct {
    uint8_t mode;
    uint8_t at_first, after_cancel, after_start, after_second_start, after_last_cancel;
  } kCases[] = {
      {ANDROID_CONTROL_AF_MODE_AUTO, kInactive, kInactive, kActiveScan, kActiveScan, kInactive},
      {ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO, kPassiveScan, kPassiveScan, kNotFocusedLocked, kNotFocusedLocked,
       kPassiveScan},
      {ANDROID_CONTROL_AF_MODE_MACRO, kInactive, kInactive, kActiveScan, kActiveScan, kInactive},
      {ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE, kPassiveScan, kPassiveScan, kPassiveScan, kPassiveScan,
       kPassiveScan},
      {ANDROID_CONTROL_AF_MODE_OFF, kInactive, kInactive, kInactive, kInactive, kInactive},
      {200, kInactive, kInactive, kInactive, kInactive, kInactive},
  };
  loop_->SetSharpestPosition(0.1F);
  for (const auto& c : kCases) {
    SCOPED_TRACE(+c.mode);
    SetMode(c.mode);
    EXPECT_EQ(State(loop_->Step()), c.at_first);
    EXPECT_EQ(Cancel(), c.after_cancel);
    EXPECT_EQ(Start(), c.after_start);
    EXPECT_EQ(Start(), c.after_second_start);
    EXPECT_EQ(Cancel(), c.after_last_cancel);
    if (c.after_last_cancel != kInactive) continue;
    const auto stopped = loop_->Step().af.lens_position;
    EXPECT_EQ(loop_->Run(4).af.lens_position, stopped);
  }
}

TEST_F(FocusLoopTest, ManualDistancesComeBackAndTheNextSessionStartsThere) {
  SetMode(ANDROID_CONTROL_AF_MODE_OFF);
  constexpr float kClosest = ClosedLoop::kClosestDiopters;
  for (const auto [asked, reached] : {std::pair(0.0F, 0.0F), {1e9, kClosest}, {4, 4}, {NAN, 4}, {-3, 4}}) {
    loop_->Set(ANDROID_LENS_FOCUS_DISTANCE, asked);
    EXPECT_NEAR(loop_->Step().Get<float>(ANDROID_LENS_FOCUS_DISTANCE), reached, 0.01) << asked;
  }
  loop_.emplace(ClosedLoop::Options{.af = &library_.af});
  EXPECT_NEAR(loop_->Step().lens_position, 0.6, 0.02);
}

TEST_F(FocusLoopTest, TheMeasuredGridStaysInsideTheImageWhateverIsTouched) {
  SetMode(ANDROID_CONTROL_AF_MODE_AUTO);
  const std::array<int32_t, 5> kRegions[] = {{0, 0, 20, 20, 1},
                                             {500, 370, 900, 700, 1},
                                             {600, 500, 900, 700, 1},
                                             {100, 100, 100, 100, 1},
                                             {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX, 1000}};
  for (const auto& region : kRegions) {
    loop_->Set(ANDROID_CONTROL_AF_REGIONS, region);
    const CdafStatsConfigV1& grid = *loop_->Step().af.cdaf_settings;
    EXPECT_GE(std::min(grid.start_x, grid.start_y), 0);
    EXPECT_LE(grid.start_x + grid.grid_width * grid.cell_width, ClosedLoop::kImageSize.width);
    EXPECT_LE(grid.start_y + grid.grid_height * grid.cell_height, ClosedLoop::kImageSize.height);
  }
}

}  // namespace
}  // namespace rezaz
