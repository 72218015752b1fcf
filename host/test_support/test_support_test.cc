// The measuring tools, tried on pictures whose truth is known.

#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/imaging_driver/scene.h"

namespace host {
namespace {

Image Capture(imaging_driver::MachineOptions options, float zoom, const imaging_driver::Optics& optics = {}) {
  const imaging_driver::RawFramePtr frame = imaging_driver::Scene(options).Capture(
      {0, 0, 2560, 1920, 640, 480, 2560, 1920, zoom}, {.seconds = 0.01f, .analog_gain = 4}, 1, {}, {}, optics);
  return {frame->width, frame->height, 1, imaging_driver::kWhiteLevel, {frame->pixels.begin(), frame->pixels.end()}};
}

TEST(Measure, ReadsTheZoomFromBothEdgesOfTheSpiral) {
  for (const float zoom : {0.36f, 0.5f, 0.5625f, 1.f, 2.7f, 4.5f, 16.f, 22.f}) {
    const auto [rising, falling] = MeasureSpiral(Capture({.scene = "spiral"}, zoom));
    EXPECT_NEAR(rising / zoom, 1, 0.005) << zoom;
    EXPECT_NEAR(falling / zoom, 1, 0.005) << zoom;
  }
}

TEST(Measure, FindsTheChartsPatchesAtAnyZoom) {
  for (const float zoom : {0.5f, 1.f}) {
    const Image image = Capture({.shading = false}, zoom);
    const Patch grey = MeasurePatch(image, ChartPatchArea(kMidGreyPatch, zoom));
    EXPECT_NEAR(grey.green, 64 + 959 * 0.18 * 400 * 0.01 * 4 / 26.7, 2);
    EXPECT_LT(grey.noise, 5);
    const Patch red = MeasurePatch(image, ChartPatchArea(kRedPatch, zoom));
    EXPECT_GT(red.red - 64, 4 * (std::max(red.green, red.blue) - 64));
  }
}

TEST(Measure, APictureInFocusIsSharper) {
  const auto sharpness = [](float diopters) {
    return MeasureSharpness(Capture({}, 1, {.lens = {.focus_diopters = diopters}}), ChartPatchArea(kWhitePatch));
  };
  EXPECT_GT(sharpness(2), 2 * sharpness(5));
}

TEST(LoadedDevice, TakesPicturesWithTheirResultsAndFailsOnAWarning) {
  const auto run = [] {
    LoadedDevice tablet(kTablet, {"persist.vendor.camera.request_specific_graph=TestPatternGraph"});
    const auto session = tablet.Open(0, {"raw10"});
    EXPECT_TRUE(session->SkipUntil([](const Photo& photo) { return photo.number == 1; }));
    const std::vector<Photo> photos = session->TakeSeries(2);
    EXPECT_EQ(photos[1].Get<int64_t>(ANDROID_SENSOR_TIMESTAMP), photos[1].shutter_ns);
    EXPECT_GT(MeasureDifference(photos[0].image(), photos[1].image()), 0);
    LOG(WARNING) << "The only warning";
  };
  EXPECT_NONFATAL_FAILURE(run(), "1 warnings were logged");
}

}  // namespace
}  // namespace host
