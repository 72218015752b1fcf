#include "rezaz/controllers/simple_3a/simple_auto_exposure_controller.h"

#include <algorithm>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

constexpr int64_t kMillisecond = 1'000'000;

// Each frame is corrected from the one that was measured, so a quarter stop takes the sensor's delay and one frame.
constexpr int kFramesPerStop = 4 * (ClosedLoop::kSensorDelay + 1);

class SimpleAutoExposureTest : public ::testing::Test {
 protected:
  // The frame after the loop has had time for that many stops, and has then kept still.
  static const ClosedLoop::Frame& Settle(ClosedLoop& loop, int stops) {
    const double settled = loop.Run(stops * kFramesPerStop + 6).total_exposure();
    for (int i = 0; i < 5; ++i) EXPECT_NEAR(loop.Step().total_exposure() / settled, 1, 0.02);
    return loop.Step();
  }

  LogCapture log_;
  SimpleAutoExposureController controller_;
};

TEST_F(SimpleAutoExposureTest, SettlesAfterAStepOfFourStopsAndRestsAtItsLimits) {
  ClosedLoop loop({.ae = &controller_, .scene = "grey"});
  loop.SetLight(10);
  EXPECT_EQ(loop.Step().exposure.exposure_time_ns, 10 * kMillisecond);
  EXPECT_EQ(Settle(loop, 2).exposure.exposure_time_ns, 30 * kMillisecond);

  for (const float lux : {120, 1920}) {
    loop.SetLight(lux);
    const ClosedLoop::Frame& frame = Settle(loop, lux == 120 ? 1 : 4);
    EXPECT_NEAR(frame.mean_level, 4000, 200) << lux;
    EXPECT_FLOAT_EQ(frame.ae.zova->viewfinder_short_tet, frame.total_exposure());
  }

  loop.SetLight(10'000);
  EXPECT_EQ(Settle(loop, 1).exposure.exposure_time_ns, 1 * kMillisecond);
}

TEST_F(SimpleAutoExposureTest, FallsBackToTheHistogram) {
  const platform::ScopedProperty grid("vendor.camera.debug.simple_ae_awb_use_grid_stats", "false");
  ClosedLoop loop({.ae = &controller_, .scene = "grey"});
  const double before = Settle(loop, 2).total_exposure();
  loop.SetLight(800);
  EXPECT_NEAR(Settle(loop, 1).total_exposure() / before, 0.5, 0.03);
}

TEST_F(SimpleAutoExposureTest, BlackAndSaturatedFramesMoveItByOneStep) {
  for (const uint16_t level : {0, int{BayerImage::kFullScale}}) {
    ClosedLoop loop({.ae = &controller_});
    loop.alter_image = [level](BayerImage& image) { std::ranges::fill(image.pixels, level); };
    EXPECT_NEAR(loop.Step().ae.exposure_config->exposure_time_ns, level == 0 ? 11'892'071 : 8'408'964, 10);
  }
}

TEST_F(SimpleAutoExposureTest, TheStrobeAlternatesAndUnlitFramesRepeatTheLastResult) {
  EXPECT_THAT(controller_.ConfigureForSession({}, {}), StatusIs(StatusCode::kInvalidArgument));
  rezaz_api::SensorModeInfo mode;
  mode.output.image.size = {512, 384};
  ASSERT_OK_AND_ASSIGN(const auto context, controller_.ConfigureForSession(
                                               {}, {.sensor_mode = &mode, .skip_processing_when_strobe_off = true}));
  const NodePerformanceAnalyzer performance{nullptr, {}};

  // Without statistics, a metered frame keeps its own exposure.
  std::vector<AeControllerResult> results;
  for (const auto& [lit, milliseconds] : {std::pair{0, 5}, {1, 6}, {0, 7}, {1, 8}}) {
    const auto sensor = std::make_shared<rezaz_api::SensorPerFrameProperties>();
    sensor->flash_status = lit;
    sensor->exposure_time = Milliseconds(milliseconds);
    AeControllerInput input;
    input.synchronized_input = {
        {std::make_shared<AeSynchronizedInput>(AeSynchronizedInput{.sensor_properties = sensor})}};
    results.push_back(context->Process(input, {}, performance)->at(0));
  }
  std::vector<std::array<int64_t, 3>> seen;
  for (const AeControllerResult& result : results) {
    const ExposureConfig& exposure = *result.exposure_config;
    seen.push_back({exposure.strobe_mode, result.reused, exposure.exposure_time_ns / kMillisecond});
  }
  EXPECT_THAT(seen,
              ElementsAre(ElementsAre(1, 0, 10), ElementsAre(0, 0, 6), ElementsAre(1, 1, 6), ElementsAre(0, 0, 8)));

  EXPECT_THAT(context->Process({{.camera_id = 1}}, {}, performance), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz
