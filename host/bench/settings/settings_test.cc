// What a request asks for shows in its own picture, and in no other; and what a camera publishes is what it does.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/request_settings.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/metadata/camera_metadata_tags.h"

namespace host {
namespace {

constexpr uint32_t kLogical = 0, kWide = 2;
constexpr Area kPatches = {0.08, 0.1, 0.84, 0.7};  // without the square that moves below them

struct Change {
  const char* name;
  std::vector<std::string> usual;
  std::vector<std::string> own;  // of one photo among the others
};

const Change kChanges[] = {
    {"focus", {"android.lens.focusDistance=2"}, {"android.lens.focusDistance=10"}},
    {"aperture", {"android.lens.aperture=1.7"}, {"android.lens.aperture=4"}},
    {"exposure", {"android.sensor.exposureTime=10000000"}, {"android.sensor.exposureTime=2500000"}},
    {"sensitivity", {"android.sensor.sensitivity=400"}, {"android.sensor.sensitivity=100"}},
    {"white balance",
     {"android.control.awbMode=5"},
     {"android.control.awbMode=0", "android.colorCorrection.mode=0", "android.colorCorrection.gains=1,1,1,3",
      "android.colorCorrection.transform=1,0,0,0,1,0,0,0,1"}},
    {"tone curve",
     {"android.tonemap.mode=1"},
     {"android.tonemap.mode=0", "android.tonemap.curveRed=0,0,1,1", "android.tonemap.curveGreen=0,0,1,1",
      "android.tonemap.curveBlue=0,0,1,1"}},
    {"shading", {"android.shading.mode=1"}, {"android.shading.mode=0"}},
    {"sharpening", {"android.edge.mode=1"}, {"android.edge.mode=0"}},
    {"test pattern", {"android.sensor.testPatternMode=0"}, {"android.sensor.testPatternMode=2"}},
    {"zoom", {"android.control.zoomRatio=1"}, {"android.control.zoomRatio=2"}},
};

TEST(SettingsTest, CountForTheirOwnPictureOnly) {
  constexpr int kSettling = 12, kOwn = 5, kFrames = 10;
  LoadedDevice bench(kBench);
  for (const Change& change : kChanges) {
    SCOPED_TRACE(change.name);
    const auto session = bench.Open(kWide, {"yuv:640x480,preview"});
    session->SetExposure();
    session->Set({"android.control.afMode=0", "android.lens.focusDistance=2", "android.control.awbMode=5"});
    session->Set(change.own);
    const Image first = session->Take().image();
    session->Skip(kSettling);
    const Image own = session->Take().image();
    session->Set(change.usual);
    session->Skip(kSettling);
    const Image usual = session->Take().image();
    EXPECT_LT(MeasureDifference(first, own, kPatches), MeasureDifference(first, usual, kPatches) / 3);

    std::string error;
    const auto settings = ParseSettings(change.own, &error);
    ASSERT_NE(settings, nullptr) << error;
    const std::vector<Photo> photos = session->TakeSeries(kFrames, [&](int index, hal::CaptureRequest& request) {
      if (index == kOwn) request.settings->Append(settings->GetRawCameraMetadata());
    });
    for (int i = 0; i < kFrames; ++i) {
      const Image image = photos[i].image();
      const double to_own = MeasureDifference(image, own, kPatches);
      const double to_usual = MeasureDifference(image, usual, kPatches);
      if (i == kOwn) {
        EXPECT_LT(to_own, to_usual / 3) << i;
      } else {
        EXPECT_LT(to_usual, to_own / 3) << i;
      }
    }
  }
}

TEST(SettingsTest, AfterATestPatternThePreviewIsAsBrightAsBefore) {
  LoadedDevice bench(kBench);
  for (const char* const zoom : {"1", "0.6"}) {  // the ultra-wide's sensor measures its phase differences itself
    SCOPED_TRACE(zoom);
    const auto session = bench.Open(kLogical, {"yuv:640x480,preview"});
    session->Set({std::string("android.control.zoomRatio=") + zoom});
    ASSERT_TRUE(session->Settle());
    const double before = MeasurePatch(session->Take().image()).luma;
    const std::vector<Photo> photos = session->TakeSeries(8, [&](int index, hal::CaptureRequest& request) {
      if (index < 2) request.settings->Set<int32_t>(ANDROID_SENSOR_TEST_PATTERN_MODE, 1);
    });
    EXPECT_LT(MeasurePatch(photos[1].image()).luma, before / 2);
    for (size_t i = 2; i < photos.size(); ++i) EXPECT_NEAR(MeasurePatch(photos[i].image()).luma, before, 8) << i;
  }
}

TEST(SettingsTest, ASessionZoomsAsFarAsItsStreamsPromise) {
  LoadedDevice bench(kBench);
  const std::pair<std::vector<std::string>, float> kSessions[] = {
      {{"yuv:640x480"}, 0.5},
      {{"yuv:2560x1920"}, 0.5},
      {{"yuv:640x480", "raw10"}, 1},  // which are the wide's
      {{"yuv:640x480", "raw10@3"}, 0.5},
  };
  for (const auto& [streams, least] : kSessions) {
    SCOPED_TRACE(streams.back());
    std::unique_ptr<hal::HalCameraMetadata> promise;
    ASSERT_EQ(
        bench.camera(kLogical).device().GetSessionCharacteristics({bench.MakeStreams(kLogical, streams)}, &promise),
        android::OK);
    const auto range = promise->Get<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE);
    EXPECT_EQ(std::vector(range.begin(), range.end()), (std::vector{least, 16.F}));
    const auto session = bench.Open(kLogical, streams);
    for (const float asked : {0.5F, 16.F}) {
      session->Set({"android.control.zoomRatio=" + std::to_string(asked)});
      session->Skip(4);
      EXPECT_FLOAT_EQ(session->Take().Get<float>(ANDROID_CONTROL_ZOOM_RATIO), std::max(asked, least));
    }
  }
}

// The statistics engine serves a stream itself when its size is published; any other goes the usual way. Both must give
// the same picture.
TEST(SettingsTest, EverySmallStreamIsServedWhenTheFrontEndIsAskedForIt) {
  constexpr uint32_t kFrontEndYuvSizes = 0x830000e1;
  LoadedDevice bench(kBench);
  const auto published = bench.camera(kWide).characteristics().Get<int32_t>(kFrontEndYuvSizes);
  EXPECT_EQ(std::vector(published.begin(), published.end()), (std::vector{640, 480}));
  for (const char* const stream : {"yuv:640x480", "yuv:800x600", "yuv:1024x768"}) {
    SCOPED_TRACE(stream);
    const auto take = [&](const char* front_end) {
      const auto session = bench.Open(kWide, {stream}, {.settings = {front_end}});
      session->SetExposure();
      session->Set({"android.control.awbMode=5"});
      session->Skip(3);
      return session->Take().image();
    };
    const Image usual = take("com.vorivu.rezaz.FrontEndYuvOutput=0");
    EXPECT_LT(MeasureDifference(take("com.vorivu.rezaz.FrontEndYuvOutput=1"), usual, kPatches), 12);
  }
}

}  // namespace
}  // namespace host
