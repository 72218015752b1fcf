#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "host/test_support/steadiness.h"

namespace host {
namespace {

constexpr uint32_t kLogical = 0;
constexpr char kYuv[] = "yuv:640x480,preview";

// The bright square that runs over the chart stays away from its lower edge.
constexpr Area kSteadyPart = {0.1, 0.86, 0.8, 0.1};

void SetZoom(hal::CaptureRequest& request, float zoom) {
  request.settings->Set<float>(ANDROID_CONTROL_ZOOM_RATIO, zoom);
}

// Each lens would meter and balance a little differently. At first, those that have not been seen yet take over.
TEST(SteadyLookTest, BrightnessAndColourStayWhenAnotherLensTakesOver) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait", "vendor.camera.sim.color_temperature=3500"});
  const auto session = bench.Open(kLogical, {kYuv});
  session->LeaveOutLostPictures();
  for (const auto& [from, to] : {std::pair(5.5F, 4.3F), {1.1F, 0.85F}, {0.95F, 1.05F}, {4.6F, 5.1F}}) {
    SCOPED_TRACE(fmt::format("{} to {}", from, to));
    session->Set({fmt::format("android.control.zoomRatio={}", from)});
    session->Skip(60);
    constexpr int kCount = 20;
    const std::vector<Photo> photos = session->TakeSeries(kCount, [&](int index, hal::CaptureRequest& request) {
      SetZoom(request, from + (to - from) * index / (kCount - 1));
    });
    ASSERT_GT(photos.size(), kCount / 2);
    Patch before = MeasurePatch(photos[0].image());
    for (const Photo& photo : photos) {
      const Patch now = MeasurePatch(photo.image());
      EXPECT_NEAR(now.luma, before.luma, 6) << photo.number;
      EXPECT_NEAR(now.red - now.blue, before.red - before.blue, 6) << photo.number;
      before = now;
    }
  }
}

// Its picture shows less than the lens sees, which a lens that takes over does not know at first.
TEST(SteadyLookTest, ASteadiedVideoDoesNotBlinkWhenAnotherLensTakesOver) {
  LoadedDevice bench(kBench);
  const auto session = OpenVideo(bench, kLogical, /*stabilised=*/true);
  session->LeaveOutLostPictures();
  session->Set({"android.control.aeMode=1", "android.control.zoomRatio=1.1"});
  session->Skip(40);
  std::vector<double> lumas;
  const auto series = session->TakeSeries(20, [](int, hal::CaptureRequest& request) { SetZoom(request, 0.98F); });
  for (const Photo& photo : series) lumas.push_back(MeasurePatch(photo.image(kPreviewStream), kSteadyPart).luma);
  const auto [darkest, brightest] = std::ranges::minmax(lumas);
  EXPECT_LT(brightest - darkest, 2) << testing::PrintToString(lumas);
}

TEST(SteadyLookTest, TheUltraWidesPreviewDoesNotPulsate) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kLogical, {kYuv});
  session->Set({"android.control.zoomRatio=0.6"});
  session->Skip(60);
  std::vector<double> lumas;
  for (const Photo& photo : session->TakeSeries(30)) lumas.push_back(MeasurePatch(photo.image(), kSteadyPart).luma);
  const auto [darkest, brightest] = std::ranges::minmax(lumas);
  EXPECT_LT(brightest - darkest, 6);
}

TEST(LensSettingsTest, ALensWithSettingsOfItsOwnIsExposedByThem) {
  constexpr uint32_t kTele = 4;
  LoadedDevice bench(kBench);
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480", fmt::format("yuv:640x480@{}", kTele)});
  session->SetExposure();
  session->Skip(6);
  const auto take = [&](int64_t tele_time) {
    return std::move(session
                         ->TakeSeries(6,
                                      [&](int, hal::CaptureRequest& request) {
                                        auto own = hal::HalCameraMetadata::Clone(request.settings.get());
                                        own->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, tele_time);
                                        request.physical_camera_settings[kTele] = std::move(own);
                                      })
                         .back());
  };
  const Photo plain = take(10'000'000), darker = take(2'500'000);
  EXPECT_NEAR(MeasurePatch(darker.image(0)).luma, MeasurePatch(plain.image(0)).luma, 5);
  EXPECT_LT(MeasurePatch(darker.image(1)).luma, 0.7 * MeasurePatch(plain.image(1)).luma);
}

// Long exposures among short ones, as for a picture of high contrast.
TEST(ExposureBracketTest, EachPhotoComesInOrderWithItsOwnExposure) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kLogical, {kYuv});
  session->SetExposure();
  session->Skip(10);
  constexpr int64_t kTimes[] = {5'000'000, 20'000'000, 60'000'000};
  const std::vector<Photo> photos = session->TakeSeries(12, [&](int index, hal::CaptureRequest& request) {
    request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, kTimes[index % 3]);
  });
  for (size_t i = 0; i < photos.size(); ++i) {
    EXPECT_NEAR(1.0 * photos[i].Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME) / kTimes[i % 3], 1, 0.01) << i;
    if (i > 0) EXPECT_GT(photos[i].shutter_ns, photos[i - 1].shutter_ns) << i;
  }
}

}  // namespace
}  // namespace host
