#include "rezaz/products/bench/bench_sensor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/test_support/measure.h"
#include "platform/imaging_driver/models/sensor.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/products/bench/bench_rig_test_util.h"

namespace rezaz::bench {
namespace {

double ZoomOf(const imaging_driver::RawFramePtr& frame) {
  return host::MeasureZoom(
      {frame->width, frame->height, 1, imaging_driver::kWhiteLevel, {frame->pixels.begin(), frame->pixels.end()}});
}

class BenchSensorTest : public testing::Test, public SimulatedMachine {
 protected:
  BenchSensorTest() : SimulatedMachine(BenchMachine("spiral")) {}

  void HoldAfterFirstFrame(const ModuleSpec& module) {
    machine()
        .model<imaging_driver::SensorModel>("sensor-bench-" + std::string(ModuleOf(module).name))
        .HoldFramesAfter(1);
  }
};

TEST_F(BenchSensorTest, ThreeSensorsAtOnceShowTheirZoomsOnTheirLinks) {
  const struct {
    ModuleSpec module;
    double zoom;
    std::pair<int, Size> modes[2];
  } kSensors[] = {{kUltraWide, 0.5, {{0, kUltraWideArray}, {1, {2048, 1152}}}},
                  {kWide, 1, {{0, kBinnedArray}, {2, kPixelArray}}},
                  {kTele, 4, {{0, kBinnedArray}, {2, kPixelArray}}}};
  WatchedSensor sensors[] = {{*this, kUltraWide}, {*this, kWide}, {*this, kTele}};
  for (const int round : {0, 1}) {
    for (int i = 0; i < 3; ++i) {
      HoldAfterFirstFrame(kSensors[i].module);
      sensors[i].Start(kSensors[i].modes[round].first);
    }
    for (int i = 0; i < 3; ++i) {
      const auto& [module, zoom, modes] = kSensors[i];
      const imaging_driver::RawFramePtr frame = sensors[i].StepTo(2).at(1);
      EXPECT_EQ(Size(frame->width, frame->height), modes[round].second);
      EXPECT_NEAR(ZoomOf(frame) / zoom, 1, 0.01) << module << ", mode " << modes[round].first;
    }
    for (WatchedSensor& sensor : sensors) sensor.Stop();
  }
}

TEST_F(BenchSensorTest, TheWideTurnsIntoItsTwinWhileItStreams) {
  for (const int mode : {0, 2}) {
    const auto twin = MakeSensorDriver(OpenClient("sensor-bench-wide"), Describe(ModuleOf(kTwin)), {}, std::nullopt);
    ASSERT_OK(twin->SetMode({.frame_rate_range = {7.5, 30}, .force_sensor_mode_index = mode}, /*is_virtual=*/true));
    WatchedSensor wide(*this, kWide);
    HoldAfterFirstFrame(kWide);
    wide.Start(mode);
    wide.driver().SetVirtualDriver(twin.get());
    wide.StepTo(1);
    wide.RequestFrame();
    ASSERT_OK(
        wide.driver().TransitDuringStreaming(/*transit_to_virtual=*/true, /*transit=*/true, /*immediately=*/false));

    const std::vector<imaging_driver::RawFramePtr> frames = wide.StepTo(5);
    ASSERT_EQ(frames.size(), 5);
    EXPECT_NEAR(ZoomOf(frames.front()), 1, 0.01) << "mode " << mode;
    EXPECT_NEAR(ZoomOf(frames.back()), 2, 0.02) << "mode " << mode;
    wide.Stop();
  }
}

TEST_F(BenchSensorTest, SmallStreamsGetABinnedModeWhetherTheyAskOrNot) {
  const struct {
    Size size;
    float fps;
    uint32_t mode;
  } kCases[] = {{{320, 240}, 30, 0},   {{640, 480}, 30, 0},   {{1280, 960}, 30, 0}, {{1280, 720}, 30, 1},
                {{1600, 1200}, 30, 2}, {{1920, 1080}, 30, 3}, {{1280, 720}, 60, 4}, {{1280, 720}, 120, 5}};
  WatchedSensor sensor(*this, kWide);
  for (const auto& [size, fps, mode] : kCases) {
    for (const bool binning : {false, true}) {
      ASSERT_OK(
          sensor.driver().SetMode({.size = size, .frame_rate_range = {fps, fps}, .request_binning_mode = binning}));
      ASSERT_OK_AND_ASSIGN(const rezaz_api::SensorModeInfo info, sensor.driver().GetModeInfo());
      EXPECT_EQ(info.mode_index, mode) << size << " at " << fps << ", binning " << binning;
      EXPECT_NEAR(ToDoubleSeconds(info.line_time * info.frame_length_lines) * fps, 1, 0.001);
      ASSERT_OK(sensor.driver().ResetSensorMode());
    }
  }
}

}  // namespace
}  // namespace rezaz::bench
