// The library's exposure behind its proxy, over the simulated scene.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "rezaz/controllers/external_3a/library_controllers_test_util.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_layout.h"

namespace rezaz {
namespace {

using Frame = ClosedLoop::Frame;

constexpr double kTargetLevel = 6000;
constexpr double kTargetLevelWithoutHeadroom = 4000;  // where more would wash out the highlights
constexpr int kSettlingFrames = 30;

// A base-2 logarithm, so 12000 against 6000 is 1 and 3000 is -1. A tolerance in stops is the same
// factor at any level: 0.1 is about 7 percent either way.
double Stops(double value, double reference) { return std::log2(value / reference); }

class ExposureLoopTest : public ::testing::Test {
 protected:
  static uint8_t State(const Frame& frame) { return frame.Get(ANDROID_CONTROL_AE_STATE); }

  // In time, from one side only, and then without moving. `overshoot` is in stops.
  static void ExpectSettles(ClosedLoop& loop, double level = kTargetLevel, double overshoot = 0.1) {
    // The error is taken only past the sensor delay, once new values can show in the image. Its
    // sign tells from which side the level comes in.
    const double first_error = Stops(loop.Run(ClosedLoop::kSensorDelay + 1).mean_level, level);
    // The sign folds both directions into one check. Coming down from too bright, with the default
    // limit an error of -0.05 passes and -0.2 fails; coming up from too dark the sign is -1, so
    // +0.2 fails likewise.
    for (int i = ClosedLoop::kSensorDelay + 2; i < kSettlingFrames; ++i)
      EXPECT_GT(Stops(loop.Step().mean_level, level) * std::copysign(1, first_error), -overshoot)
          << "overshot at " << i;
    // With this step kSettlingFrames frames have run: delay + 1, then 28 - delay, then 1. The ten
    // frames below are compared with this one value, not with the frame before, so a slow drift is
    // caught too.
    const double settled = loop.Step().total_exposure();
    for (int i = 0; i < 10; ++i) {
      const Frame& frame = loop.Step();
      EXPECT_NEAR(Stops(frame.mean_level, level), 0, 0.1);
      EXPECT_NEAR(Stops(frame.total_exposure(), settled), 0, 0.04);
      EXPECT_EQ(State(frame), ANDROID_CONTROL_AE_STATE_CONVERGED);
    }
  }

  // Has to stay ahead of options_, which takes the address of its ae, and has to outlive every
  // loop given that address.
  LibraryControllers library_;
  const ClosedLoop::Options options_ = {.ae = &library_.ae};
};

TEST_F(ExposureLoopTest, SettlesInAnyLightOnBothChips) {
  const struct {
    float lux;
    const char* scene;
    ChipRevision chip;
  } kCases[] = {{10, "chart", ChipRevision::kRuzProA0},
                {300, "chart", ChipRevision::kRuzProA0},
                {10000, "chart", ChipRevision::kRuzProA0},
                {10, "grey", ChipRevision::kRuzB0},
                {10000, "grey", ChipRevision::kRuzB0}};
  for (const auto& [lux, scene, chip] : kCases) {
    SCOPED_TRACE(testing::Message() << lux << " lux on " << scene);
    ClosedLoop loop({.ae = &library_.ae, .scene = scene, .chip = chip});
    loop.SetLight(lux);
    // It begins as the last session ended. White frames don't tell how bright the scene is, so it may guess too far.
    constexpr double kBoldestGuess = 1;
    // One stop instead of the default 0.1: a level coming down to 6000 may dip to just above 3000,
    // one coming up may reach just below 12000.
    ExpectSettles(loop, kTargetLevel, kBoldestGuess);
  }
}

TEST_F(ExposureLoopTest, FollowsStepsOfFourStopsAndReportsTheBrightness) {
  ClosedLoop loop(options_);
  loop.SetLight(100);
  const float dim_bv = loop.Run(kSettlingFrames).ae.brightness->bv;
  // 1600 / 100 is 16, or four stops, first up and then back down. On the way back the expected
  // difference in bv is 0, so the reported brightness must return to where it was.
  for (const float lux : {1600, 100}) {
    SCOPED_TRACE(lux);
    loop.SetLight(lux);
    EXPECT_EQ(State(loop.Step()), ANDROID_CONTROL_AE_STATE_SEARCHING);
    ExpectSettles(loop);
    EXPECT_NEAR(loop.Step().ae.brightness->bv - dim_bv, Stops(lux, 100), 0.1);
  }
}

TEST_F(ExposureLoopTest, CompensationMovesTheLevelWithinItsRange) {
  ClosedLoop loop({.ae = &library_.ae, .scene = "grey"});
  // Six steps are one stop, so the levels are 12000, 1500 and, with 1000 steps cut to the limit of
  // two stops, 24000. The first pair gives the list its type, so it can't be reduced to braces
  // like the others.
  for (const auto [steps, stops] : {std::pair(6, 1), {-12, -2}, {1000, 2}}) {
    SCOPED_TRACE(steps);
    loop.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
    ExpectSettles(loop, kTargetLevel * std::exp2(stops));
  }
}

TEST_F(ExposureLoopTest, LockHoldsAgainstTheLightButNotAgainstCompensation) {
  ClosedLoop loop(options_);
  const double held = loop.Run(kSettlingFrames).total_exposure();
  loop.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, ANDROID_CONTROL_AE_LOCK_ON);
  loop.SetLight(3000);
  EXPECT_EQ(State(loop.Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START)),
            ANDROID_CONTROL_AE_STATE_LOCKED);
  EXPECT_DOUBLE_EQ(loop.Run(8).total_exposure(), held);

  loop.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, -6);
  EXPECT_NEAR(Stops(loop.Run(8).total_exposure(), held), -1, 0.001);

  loop.Set<uint8_t>(ANDROID_CONTROL_AE_LOCK, ANDROID_CONTROL_AE_LOCK_OFF);
  // Compensation is still at -6, so the unlocked loop heads for 3000 and not for 6000.
  ExpectSettles(loop, kTargetLevel / 2);
}

TEST_F(ExposureLoopTest, ManualValuesAreObeyedAsFarAsTheSensorHasThem) {
  // An ordinary request, a frame shorter than its exposure, and values beyond either end. In the
  // second row the 1 ns frame is stretched to the 200 ms exposure. ISO 100 is gain 1, so 250 gives
  // 2.5, and a negative ISO also ends at 1.
  const struct {
    uint32_t off_tag;
    int64_t time, frame;
    int32_t iso;
    int64_t expected_time, expected_frame;
    float expected_gain;
  } kCases[] = {
      {ANDROID_CONTROL_AE_MODE, 5'000'000, 50'000'000, 250, 5'000'000, 50'000'000, 2.5},
      {ANDROID_CONTROL_MODE, 200'000'000, 1, 100, 200'000'000, 200'000'000, 1},
      {ANDROID_CONTROL_AE_MODE, -1, 40'000'000, INT32_MAX, 20'000, 40'000'000, ClosedLoop::kMaxGain},
      {ANDROID_CONTROL_AE_MODE, INT64_MAX, -1, -1, 1'000'000'000, 1'000'000'000, 1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.time);
    ClosedLoop loop(options_);
    // OFF is 0 for both tags, so either one alone has to switch to manual values.
    loop.Set<uint8_t>(c.off_tag, 0);
    loop.Set(ANDROID_SENSOR_EXPOSURE_TIME, c.time);
    loop.Set(ANDROID_SENSOR_FRAME_DURATION, c.frame);
    loop.Set(ANDROID_SENSOR_SENSITIVITY, c.iso);
    const Frame& frame = loop.Run(ClosedLoop::kSensorDelay + 2);
    EXPECT_TRUE(frame.exposure.IsManualExposure());
    EXPECT_EQ(frame.exposure.exposure_time_ns, c.expected_time);
    EXPECT_EQ(frame.exposure.frame_time_ns, c.expected_frame);
    EXPECT_EQ(frame.exposure.total_gain, c.expected_gain);
    EXPECT_EQ(State(frame), ANDROID_CONTROL_AE_STATE_INACTIVE);
  }
}

TEST_F(ExposureLoopTest, FrameRateAndAntibandingShapeTheTimeAndGainDoesTheRest) {
  // The light is dim enough for the exposure to fill the longest time the lowest rate allows: 1/15
  // s is 66.67 ms. An impossible range falls back to 30 fps. Lamps on 50 Hz flicker every 10 ms,
  // so 33.33 becomes 30; on 60 Hz the period is 8.33 ms, and five of them, 41.67, fit in 45.45.
  const struct {
    std::array<int32_t, 2> fps;
    uint8_t antibanding;
    double time_ms, frame_ms;
  } kCases[] = {
      {{15, 30}, ANDROID_CONTROL_AE_ANTIBANDING_MODE_OFF, 66.67, 66.67},
      {{60, 60}, ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO, 16.67, 16.67},
      {{0, -5}, ANDROID_CONTROL_AE_ANTIBANDING_MODE_OFF, 33.33, 33.33},
      {{30, 30}, ANDROID_CONTROL_AE_ANTIBANDING_MODE_50HZ, 30, 33.33},
      {{22, 22}, ANDROID_CONTROL_AE_ANTIBANDING_MODE_60HZ, 41.67, 45.45},
  };
  ClosedLoop loop(options_);
  loop.SetLight(50);
  loop.Run(kSettlingFrames);
  for (const auto& [fps, antibanding, time_ms, frame_ms] : kCases) {
    SCOPED_TRACE(time_ms);
    loop.Set(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, fps);
    loop.Set(ANDROID_CONTROL_AE_ANTIBANDING_MODE, antibanding);
    // The loop isn't restarted between rows, so time and gain must change over within a few
    // frames. From 66.67 to 16.67 ms the gain has to grow about fourfold to keep the level.
    const Frame& frame = loop.Run(ClosedLoop::kSensorDelay + 2);
    EXPECT_NEAR(frame.exposure.exposure_time_ns / 1e6, time_ms, 0.01);
    EXPECT_NEAR(*frame.exposure.frame_time_ns / 1e6, frame_ms, 0.01);
    EXPECT_NEAR(Stops(frame.mean_level, kTargetLevel), 0, 0.1);
  }
}

TEST_F(ExposureLoopTest, DetectedMainsAreRememberedOnceTheirBandsAreGone) {
  ClosedLoop loop(options_);
  loop.SetLight(50);
  loop.Set<uint8_t>(ANDROID_CONTROL_AE_ANTIBANDING_MODE, ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO);
  EXPECT_EQ(loop.Run(5).ae.exposure_config->exposure_time_ns, 33'333'333);
  // An exposure of whole flicker periods hides the bands, so a detector then finds nothing. The
  // second pass has no detection and must keep 30 ms, as going back to 33.3 would bring the bands
  // back.
  for (const std::optional<int32_t> detected : {std::optional(50), std::optional<int32_t>()}) {
    loop.SetDetectedMains(detected);
    EXPECT_EQ(loop.Step().ae.exposure_config->exposure_time_ns, 30'000'000);
  }
}

TEST_F(ExposureLoopTest, PrecaptureEndsWithTheVerdictOnTheFlash) {
  const struct {
    float lux;
    uint8_t mode;
    bool flash;
  } kCases[] = {{400, ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH, false},
                {0.5F, ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH, true},
                {0.5F, ANDROID_CONTROL_AE_MODE_ON, false},
                {400, ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH, true}};
  for (const auto& [lux, mode, flash] : kCases) {
    SCOPED_TRACE(testing::Message() << lux << " lux in mode " << +mode);
    ClosedLoop loop(options_);
    loop.SetLight(lux);
    loop.Set(ANDROID_CONTROL_AE_MODE, mode);
    loop.Set(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{15, 30});
    loop.alter_image = [&](BayerImage& image) {  // at the highest gain noise alone is above the flash's threshold
      if (lux < 1) std::ranges::fill(image.pixels, 500);
    };
    EXPECT_EQ(State(loop.Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START)),
              ANDROID_CONTROL_AE_STATE_PRECAPTURE);
    const Frame& frame = loop.Run(30);  // no LED answers here, so a preflash takes all its time
    EXPECT_EQ(State(frame), flash ? ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED : ANDROID_CONTROL_AE_STATE_CONVERGED);
    EXPECT_EQ(frame.ae.flash_result->main_flash_required, flash);
  }
}

TEST_F(ExposureLoopTest, ABrightWindowCostsHalfAStopWithoutSwinging) {
  ClosedLoop loop({.ae = &library_.ae, .scene = "grey"});
  loop.alter_image = [](BayerImage& image) {  // a white tenth, a hundred times as bright as the room
    // Taken anew from each frame's own mean, so the window grows and shrinks with the exposure as
    // real light would. The int64_t start value keeps the sum over all pixels from overflowing.
    const int64_t window = std::reduce(image.pixels.begin(), image.pixels.end(), int64_t{0}) / image.size.area();
    std::ranges::fill(image.pixels, window / 100);
    std::fill_n(image.pixels.begin(), 40 * image.size.width, window);
  };
  const double settled = loop.Run(2 * kSettlingFrames).total_exposure();
  for (int i = 0; i < 15; ++i) EXPECT_DOUBLE_EQ(loop.Step().total_exposure(), settled);
  EXPECT_NEAR(Stops(loop.Step().mean_level, kTargetLevelWithoutHeadroom), -0.5, 0.1);
}

TEST_F(ExposureLoopTest, ATouchedRegionAloneCountsAndAnImpossibleOneNotAtAll) {
  ClosedLoop loop(options_);
  const double plain = loop.Run(kSettlingFrames).total_exposure();
  // In turn: beyond the image, without area, at negative coordinates, with weight 0, and covering
  // everything. The width of the last one doesn't fit an int32_t.
  const std::array<int32_t, 5> kHarmless[] = {{600, 500, 900, 700, 1},
                                              {100, 100, 100, 100, 1},
                                              {-500, -500, -100, -100, 1},
                                              {40, 260, 180, 320, 0},
                                              {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX, 1000}};
  for (const auto& region : kHarmless) {
    loop.Set(ANDROID_CONTROL_AE_REGIONS, region);
    EXPECT_NEAR(Stops(loop.Run(5).total_exposure(), plain), 0, 0.04) << region[0];
  }
  loop.Set(ANDROID_CONTROL_AE_REGIONS, std::array{40, 260, 180, 320, 1});  // the two brightest patches
  const BayerImage& image = loop.Run(kSettlingFrames).image;
  double sum = 0;
  // The right and bottom edges are exclusive, which makes 60 rows of 140 columns, or 8400 pixels.
  for (int y = 260; y < 320; ++y) {
    const auto row = image.pixels.begin() + y * image.size.width;
    sum = std::accumulate(row + 40, row + 180, sum);
  }
  EXPECT_NEAR(Stops(sum / (60 * 140), kTargetLevel), 0, 0.15);
}

TEST_F(ExposureLoopTest, UnreadableStatisticsHoldTheExposure) {
  ClosedLoop loop(options_);
  const double held = loop.Run(kSettlingFrames).total_exposure();
  // The light changes before the statistics are spoilt, so a loop that still acted on them would
  // visibly move.
  loop.SetLight(5000);
  for (const std::array<uint16_t, 2> grid : {std::array<uint16_t, 2>{0, 0}, {65535, 65535}, {3072, 1}}) {
    // Refers to grid, which ends with each pass, so it must be replaced before the loop runs
    // again. The next pass does so, and after the last one the assignment below.
    loop.alter_statistics = [&](MeasuredExposure& stats) {
      stats.ae.memory.Store(GetZ3aaStatsLayout().grid_size, grid);
    };
    EXPECT_DOUBLE_EQ(loop.Run(4).total_exposure(), held);
  }
  loop.alter_statistics = [](MeasuredExposure& stats) { stats.ae.stats = nullptr; };
  EXPECT_DOUBLE_EQ(loop.Run(4).total_exposure(), held);
}

TEST_F(ExposureLoopTest, BlackAndSaturatedFramesEndAtTheSensorsLimitsAndLeaveNoTrace) {
  ClosedLoop loop(options_);
  // Total exposure is milliseconds times gain. Black must end at 33.33 ms with the highest gain,
  // white at 0.02 ms, the sensor's shortest time of 20,000 ns, with gain 1.
  for (const auto [level, limit] : {std::pair(0, 1000.0 / 30 * ClosedLoop::kMaxGain), {BayerImage::kFullScale, 0.02}}) {
    loop.alter_image = [level](BayerImage& image) { std::ranges::fill(image.pixels, level); };
    const Frame& frame = loop.Run(kSettlingFrames + 5);
    EXPECT_NEAR(Stops(frame.total_exposure(), limit), 0, 0.06);
    EXPECT_TRUE(std::isfinite(frame.ae.brightness->bv));
    EXPECT_TRUE(std::isfinite(frame.ae.zova->viewfinder_short_tet));
  }
  loop.alter_image = nullptr;
  // The recovery starts from the shortest exposure and is held to the usual 0.1 stop of overshoot.
  ExpectSettles(loop);
}

}  // namespace
}  // namespace rezaz
