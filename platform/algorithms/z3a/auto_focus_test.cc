// What needs phase detection or several lenses; focus_loop_test.cc has the rest.
#include "platform/algorithms/z3a/auto_focus.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/algo/data_types/ranging_results.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz::z3a {
namespace {

class Contrast final : public rezaz_api::CdafCommonStatistics {
 public:
  Contrast(double contrast, double light) : CdafCommonStatistics(1) {
    cell_.values[1] = std::lround(1e6 * light * contrast);
    cell_.extended[0] = std::lround(1e6 * light);
  }
  rezaz_api::CdafStatsV1 GetCdafStatsV1(size_t) const override { return cell_; }

 private:
  rezaz_api::CdafStatsV1 cell_;
};

// A lens before a subject. Each frame shows where the lens was sent before it.
class Camera {
 public:
  Camera(uint32_t id, float closest_diopters, std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_lens)
      : id_(id), focus_(std::move(lead_lens)) {
    characteristics_.lens_infos = {{.focal_length = 4}};
    characteristics_.lens.info.minimum_focus_distance = closest_diopters;
    mode_.output.image.size = {4000, 3000};
    AfConfigData config = {.pipeline_delay = 2, .camera_characteristics = &characteristics_, .sensor_mode = &mode_};
    config.calibration.emplace().macro_select_dac = kTravel;
    EXPECT_TRUE(focus_.ConfigureForSession(config, {}).ok());
  }

  // One request in CONTINUOUS_PICTURE; its state.
  uint8_t Step(uint32_t lead, uint32_t last_lead, uint8_t trigger = ANDROID_CONTROL_AF_TRIGGER_IDLE) {
    const float error = diopters_ - subject_diopters;
    auto frame = std::make_shared<AfSynchronizedInput>();
    frame->cdaf_roi_stats = std::make_shared<ExposureSet<std::shared_ptr<rezaz_api::CdafCommonStatistics>>>(
        ExposureSetBase<std::shared_ptr<rezaz_api::CdafCommonStatistics>>(
            rezaz_api::ExposureMode::kSingleExposure,
            {std::make_shared<Contrast>(detail * (0.2 + 1 / (1 + 2 * error * error)), light)}));
    frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
    frame->sensor_properties->exposure_time = Milliseconds(10);
    frame->ae_exposure_config =
        std::make_shared<ExposureConfig>(ExposureConfig{.exposure_time_ns = std::lround(1e7 / overexposure)});
    const rezaz_api::PdafDefocusValue phase = {.defocus = std::round(phase_slope * error + phase_error) * kTravel /
                                                          characteristics_.lens.info.minimum_focus_distance,
                                               .confidence = is_phase_sure ? 1.0F : 0.0F};
    frame->hw_pdaf_stats = std::make_shared<rezaz_api::PdafStatsResults>();
    frame->hw_pdaf_stats->primary_results = std::make_unique<rezaz_api::PdafGridDefocusResults>(
        std::vector{phase}, std::vector<rezaz_api::PdafRoi>(1), 1, 0);

    CameraMetadataImplementation settings, result;
    UpdateMetadataOrDie<uint8_t>(ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE, &settings);
    UpdateMetadataOrDie(ANDROID_CONTROL_AF_TRIGGER, trigger, &settings);
    const LensRoles roles = {.current_camera_id = id_, .lead_camera_id = lead, .previous_lead_camera_id = last_lead};
    AfInput input;
    input.settings_view = &settings;
    input.multicam_state = reinterpret_cast<const MulticamState*>(&roles);
    input.parsed_af = parsed_af;
    input.processing_mode = AfProcessingMode::kEarly;
    input.stats_sources = kAfStatsCdaf | kAfStatsHwPdaf;
    input.synchronized_input = {{frame, ++frames_}};
    input.ldaf_data = std::make_shared<RangingResults>();
    input.ldaf_data->multi_target = {.valid = laser_diopters > 0,
                                     .targets_per_zone = 1,
                                     .zones = {{.target_count = 1}},
                                     .targets = {{.distance = 1000 / laser_diopters, .confidence = 1}}};
    CameraMetadata* const results[] = {&result};
    EXPECT_TRUE(focus_.Process(input, results).ok());
    diopters_ = result.GetEntryData<float>(ANDROID_LENS_FOCUS_DISTANCE)[0];
    return result.GetEntryData<uint8_t>(ANDROID_CONTROL_AF_STATE)[0];
  }
  uint8_t Step(uint8_t trigger = ANDROID_CONTROL_AF_TRIGGER_IDLE) { return Step(id_, id_, trigger); }

  int CountScanFrames(int frames) {
    int scans = 0;
    for (int i = 0; i < frames; ++i) scans += Step() == ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
    return scans;
  }

  float diopters() const { return diopters_; }

  float subject_diopters = 2;
  float detail = 1;
  float light = 1;        // 0: the picture is black
  float phase_error = 0;  // dioptres
  float phase_slope = 1;  // of what phase detection tells by what is
  bool is_phase_sure = true;
  double overexposure = 1;
  float laser_diopters = 0;  // 0: it sees nothing
  std::shared_ptr<AfAlgoInput> parsed_af = std::make_shared<AfAlgoInput>();

 private:
  static constexpr int kTravel = 1000;  // codes

  const uint32_t id_;
  CameraCharacteristics characteristics_;
  rezaz_api::SensorModeInfo mode_;
  AutoFocus focus_;
  float diopters_ = 0;
  int64_t frames_ = 0;
};

class AutoFocusTest : public ::testing::Test {
 protected:
  const std::shared_ptr<LeadLens<AutoFocus::Focus>> lead_lens_ = std::make_shared<LeadLens<AutoFocus::Focus>>();
  Camera wide_{1, 10, lead_lens_};
  Camera tele_{2, 5, lead_lens_};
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
    Camera camera(3, 10, lead_lens_);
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
    Camera camera(3, 10, lead_lens_);
    camera.phase_slope = 2.5F;
    camera.phase_error = error;
    camera.CountScanFrames(100);
    EXPECT_EQ(camera.CountScanFrames(300), 0);
    EXPECT_NEAR(camera.diopters(), camera.subject_diopters, 0.3);
  }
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
      Camera camera(3, 10, lead_lens_);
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
      Camera camera(3, 10, lead_lens_);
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
  wide_.is_phase_sure = false;
  int scans = 0;
  for (int frames = 0; frames < 3000; ++frames) {
    wide_.detail = 1 + 0.2F * std::sin(frames / 9.0F);
    scans += wide_.CountScanFrames(1);
  }
  EXPECT_LT(scans, 300);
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

TEST_F(AutoFocusTest, ATriggerLocksASubjectThatSwingsInTwoSeconds) {
  for (int period = 20; period < 120; period += 5) {
    SCOPED_TRACE(period);
    Camera camera(3, 10, lead_lens_);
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

TEST_F(AutoFocusTest, TheLaserIsHeardAfterATapOnTheMiddleAndByALensThatTakesOver) {
  for (Camera* camera : {&wide_, &tele_}) {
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
