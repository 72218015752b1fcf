// The bench's variable aperture, and the nodes that change the finished pictures of its logical camera.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/android/services/simulated_services.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

using imaging_driver::Machine;

constexpr uint32_t kLogical = 0, kWide = 2, kTele = 4;
constexpr char kFirstPartyCamera[] = "0x83000081=1";
constexpr float kWidestStop = 1.7F;

void SetStop(PhotoSession& session, float stop) { session.Set({fmt::format("android.lens.aperture={}", stop)}); }

float GetRealStop() { return Machine::Get().module("sensor-bench-wide").lens().f_number.value_or(kWidestStop); }

TEST(ApertureTest, FollowsTheRequestAndTheLightFollowsTheAperture) {
  constexpr double kBlackLevel = 65;  // the mean of the wide's four
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0"});
  const auto session = bench.Open(kWide, {"raw10:1280x960"});
  session->SetExposure();
  double widest = 0;
  for (const float stop : {kWidestStop, 2.8F, 4.F, kWidestStop}) {
    SCOPED_TRACE(stop);
    SetStop(*session, stop);
    session->Skip(8);
    const Photo photo = session->Take();
    EXPECT_FLOAT_EQ(photo.Get<float>(ANDROID_LENS_APERTURE), stop);
    const double level = MeasurePatch(photo.image(), {0.4, 0.4, 0.2, 0.2}).green - kBlackLevel;
    if (widest == 0) widest = level;
    const double expected = kWidestStop * kWidestStop / (stop * stop);
    EXPECT_NEAR(level / widest / expected, 1, 0.1);
  }
}

// Which opens it again. After many by hand, exposure knows no others, and guesses by what they have had.
TEST(ApertureTest, AfterPicturesByHandThePreviewIsAsBrightAsBefore) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=grey"});
  const auto session = bench.Open(kWide, {"yuv:640x480,preview"});
  for (const auto& [by_hand, tolerance] : {std::pair(1, 8), {20, 30}}) {
    SCOPED_TRACE(by_hand);
    ASSERT_TRUE(session->Settle());
    const double before = MeasurePatch(session->Take().image()).luma;
    const std::vector<Photo> photos = session->TakeSeries(by_hand + 10, [&](int index, hal::CaptureRequest& request) {
      if (index >= by_hand) return;
      request.settings->Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
      request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, 20'000'000);
      request.settings->Set<float>(ANDROID_LENS_APERTURE, 4);
    });
    for (int i = 0; i < photos.size(); ++i) {
      EXPECT_FLOAT_EQ(photos[i].Get<float>(ANDROID_LENS_APERTURE), i < by_hand ? 4 : kWidestStop) << i;
      if (i >= by_hand) EXPECT_NEAR(MeasurePatch(photos[i].image()).luma, before, tolerance) << i;
    }
  }
}

// Which looks through the wide's lens.
TEST(ApertureTest, IsTheSameForTheWidesVirtualTwin) {
  LoadedDevice bench(kBench);
  for (const float first_zoom : {1.F, 2.5F}) {
    const auto session = bench.Open(kLogical, {"yuv:1280x960"});
    session->SetExposure();
    for (const auto& [zoom, stop] : {std::pair(first_zoom, 4.F), {2.5F, 4.F}, {2.5F, 2.8F}, {1.F, 2.8F}}) {
      SCOPED_TRACE(fmt::format("zoom {}, f/{}", zoom, stop));
      SetStop(*session, stop);
      session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
      const Photo photo = session->Take();
      EXPECT_EQ(photo.Get<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID), zoom == 1 ? '2' : '5');
      EXPECT_FLOAT_EQ(photo.Get<float>(ANDROID_LENS_APERTURE), stop);
      EXPECT_FLOAT_EQ(GetRealStop(), stop);
    }
  }
}

TEST(ApertureTest, ParksAtEachFallAndThenComesBackToTheLatestStop) {
  constexpr int32_t kFreeFall = 7;
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kWide, {"raw10:1280x960"});
  session->SetExposure();
  for (const float stop : {2.8F, 4.F}) {
    SCOPED_TRACE(stop);
    SetStop(*session, stop);
    session->Skip(8);
    EXPECT_FLOAT_EQ(GetRealStop(), stop);
    using aidl::android::hardware::sensors::Event;
    Event fall = {.timestamp = 1, .sensorHandle = kFreeFall};
    fall.payload.set<Event::PayloadTag::scalar>(1.F);
    platform::GetSimulatedSensors()->Push(fall);
    EXPECT_TRUE(session->SkipUntil([](const Photo&) { return GetRealStop() == kWidestStop; }, 30)) << "parked";
    EXPECT_TRUE(session->SkipUntil([&](const Photo&) { return GetRealStop() == stop; }, 300)) << "back";
  }
}

// The grey squares of 8 x 8 pixels in the top left corner of a picture of 640 x 480.
std::vector<int> ReadStamps(const Photo& photo) {
  std::vector<int> stamps;
  const Image image = photo.image();
  for (int i = 0; i < 4; ++i) {
    stamps.push_back(std::lround(MeasurePatch(image, {(8 * i + 2) / 640., 2 / 480., 4 / 640., 4 / 480.}).luma));
  }
  return stamps;
}

TEST(BlendingTest, EveryLensThatLeadsHasItsPicturesBlendedAndProcessed) {
  LoadedDevice bench(kBench, {"vendor.camera.debug.enable_nibbe_processing_node=true",
                              "vendor.camera.debug.nibbe_processing_operation_mode=160",
                              "vendor.camera.debug.enable_request_override=false"});
  bench.warnings().TolerateLostFrames();
  const auto session = bench.Open(kLogical, {"yuv:640x480,preview"}, {.settings = {kFirstPartyCamera}});
  session->SetExposure();
  for (const auto& [zoom, lead] : {std::pair(1, kWide), {6, kTele}, {1, kWide}}) {
    SCOPED_TRACE(fmt::format("zoom {}", zoom));
    session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
    session->Skip(4);
    const std::vector<int> stamps = ReadStamps(session->Take());
    EXPECT_NEAR(stamps[0], 64 + 16 * lead, 4);
    EXPECT_GT(stamps[2], 200) << "there is a mask";
    EXPECT_NEAR(stamps[3], 160, 4);
  }
}

TEST(VideoEnhancementTest, SmoothsThePreviewOfPhotoSessions) {
  const auto measure_noise = [](bool enhance) {
    LoadedDevice bench(
        kBench, {fmt::format("vendor.camera.debug.enable_video_sw_denoise={}", enhance),
                 "vendor.camera.debug.enable_video_sw_denoise_eco=false", "vendor.camera.debug.force_tnr_on=false",
                 "vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0"});
    bench.warnings().TolerateLostFrames();
    const auto session = bench.Open(kLogical, {"yuv:1280x720,preview", "jpeg:1280x960"});
    session->SetExposure(2'500'000, 1600);
    session->Set({"android.noiseReduction.mode=0"});  // or there would be too little to smooth
    session->Skip(4);
    const auto without_photo = [](int, hal::CaptureRequest& request) { request.output_buffers.resize(1); };
    return MeasurePatch(session->Take(without_photo).image(), {0.45, 0.45, 0.05, 0.05}).noise;
  };
  EXPECT_LT(measure_noise(true), 0.8 * measure_noise(false));
}

}  // namespace
}  // namespace host
