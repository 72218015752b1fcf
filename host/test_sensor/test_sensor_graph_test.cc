#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <utility>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
constexpr char kSmall[] = "yuv:640x480";

class TestSensorGraph : public testing::Test {
 protected:
  // Of the grey patch in a raw picture, over what its result predicts.
  static double RelativeSignal(const Photo& photo) {
    const double seconds = photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME) / 1e9;
    const double gain = photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY) / 100.;
    const double signal = MeasurePatch(photo.image(), ChartPatchArea(kMidGreyPatch)).green - 64;
    return signal / (959 * 0.18 * 400 * seconds * gain / 26.7);
  }

  LoadedDevice tablet_{kTablet,
                       {"persist.vendor.camera.request_specific_graph=TestSensorGraph", "vendor.camera.sim.shading=0"}};
};

TEST_F(TestSensorGraph, BothPicturesHaveTheExposureOfTheirRequestAlsoWhenThatComesLate) {
  const auto session = tablet_.Open(0, {"raw10", kSmall});
  session->SetExposure();
  std::map<int64_t, double> lumas;  // by exposure time and sensitivity together
  int64_t last_timestamp = 0;
  // After each series the sensor runs on, so the first request of the next is late.
  for (int series = 0; series < std::max(2, platform::Rounds(10)); ++series) {
    const auto exposure_of = [](int index) { return (index % 2 == 0 ? 5 : 10) * kMillisecond; };
    const auto sensitivity_of = [](int index) { return index % 3 == 0 ? 200 : 400; };
    const std::vector<Photo> photos = session->TakeSeries(6, [&](int index, hal::CaptureRequest& request) {
      request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, exposure_of(index));
      request.settings->Set<int32_t>(ANDROID_SENSOR_SENSITIVITY, sensitivity_of(index));
    });
    for (int index = 0; const Photo& photo : photos) {
      SCOPED_TRACE(testing::Message() << "frame " << photo.number);
      EXPECT_NEAR(photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME), exposure_of(index), kMillisecond / 50);
      EXPECT_NEAR(photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY), sensitivity_of(index), 4);
      EXPECT_NEAR(RelativeSignal(photo), 1, 0.05);
      const double luma = MeasurePatch(photo.image(1), ChartPatchArea(kMidGreyPatch)).luma;
      const auto alike = lumas.emplace(exposure_of(index) * sensitivity_of(index), luma).first;
      EXPECT_NEAR(luma, alike->second, 0.05 * luma);
      EXPECT_EQ(photo.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP), photo.shutter_ns);
      EXPECT_GT(photo.shutter_ns, std::exchange(last_timestamp, photo.shutter_ns));
      ++index;
    }
  }
  EXPECT_GT(lumas.rbegin()->second, lumas.begin()->second * 1.5);
  session->Set({"android.sensor.frameDuration=100000000"});
  EXPECT_NEAR(session->Take().Get<int64_t>(ANDROID_SENSOR_FRAME_DURATION), 100 * kMillisecond, kMillisecond / 10);
}

TEST_F(TestSensorGraph, GivesRawAndColourPicturesOfOneFrame) {
  const auto session = tablet_.Open(0, {"raw10", kSmall, "yuv:1280x960"});
  session->SetExposure();
  const Photo photo = session->Take();
  EXPECT_NEAR(RelativeSignal(photo), 1, 0.05);
  for (const int stream : {1, 2}) {
    const Patch red = MeasurePatch(photo.image(stream), ChartPatchArea(kRedPatch));
    const Patch blue = MeasurePatch(photo.image(stream), ChartPatchArea(kBluePatch));
    EXPECT_GT(red.red, 2 * red.blue);
    EXPECT_GT(blue.blue, 2 * blue.red);
  }
}

TEST_F(TestSensorGraph, ASecondRawStreamIsRefusedSinceItWouldNeverBeFilled) {
  const auto session = tablet_.Open(0, {"raw10"});
  EXPECT_NE(session->watched().Configure(tablet_.MakeStreams(0, {"raw10", "raw10"})), android::OK);
  EXPECT_THAT(tablet_.warnings().Take(), testing::Contains(testing::HasSubstr("Only 1 RAW stream is served, not 2")));
  EXPECT_EQ(session->watched().Configure(tablet_.MakeStreams(0, {"raw10"})), android::OK);
  session->SetExposure();
  EXPECT_NEAR(RelativeSignal(session->Take()), 1, 0.05);
}

TEST_F(TestSensorGraph, ATestPatternReachesOnlyItsOwnPicture) {
  const auto session = tablet_.Open(1, {kSmall});
  session->SetExposure();
  const std::vector<Photo> photos = session->TakeSeries(5, [](int index, hal::CaptureRequest& request) {
    if (index == 3)
      request.settings->Set<int32_t>(ANDROID_SENSOR_TEST_PATTERN_MODE, ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS);
  });
  for (int index = 0; const Photo& photo : photos) {
    const bool has_bars = index++ == 3;
    EXPECT_EQ(photo.Get<int32_t>(ANDROID_SENSOR_TEST_PATTERN_MODE) != ANDROID_SENSOR_TEST_PATTERN_MODE_OFF, has_bars);
    EXPECT_EQ(MeasurePatch(photo.image(), {0.04, 0.4, 0.03, 0.2}).luma > 220, has_bars) << "frame " << photo.number;
  }
}

TEST_F(TestSensorGraph, EveryFlushAndCloseEndsItsRequestAndTheNextGivesItsOwnPicture) {
  tablet_.warnings().Tolerate("");  // what is cut off is reported
  const auto session = tablet_.Open(0, {kSmall});
  session->watched().Flush();
  double last_luma = 0;
  for (int round = 0; round < platform::Rounds(100); ++round) {
    {
      const platform::ScopedProperty pacing("vendor.camera.sim.pacing", "real");  // the sensor waits for nobody
      ASSERT_EQ(session->watched().Submit(), android::OK);
      round % 4 == 0 ? session->watched().Reopen() : session->watched().Flush();
    }
    const bool is_long = round % 2 == 0;
    session->SetExposure((is_long ? 10 : 2) * kMillisecond);
    const double luma = MeasurePatch(session->Take().image(), ChartPatchArea(kMidGreyPatch)).luma;
    EXPECT_GT((luma - std::exchange(last_luma, luma)) * (is_long ? 1 : -1), 20) << "round " << round;
  }
  session->watched().Close();
  ASSERT_TRUE(imaging_driver::WaitUntilIdle());
  EXPECT_FALSE(imaging_driver::Machine::Get().node("sensor-gorlan-rear").IsPowered());
}

}  // namespace
}  // namespace host
