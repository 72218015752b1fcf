#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include <fmt/format.h>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

using Texts = std::vector<std::string>;
using Photos = std::vector<Photo>;

constexpr char kLux[] = "vendor.camera.sim.lux";
constexpr char kKelvin[] = "vendor.camera.sim.color_temperature";
constexpr char kRaw[] = "raw16";
constexpr char kYuv[] = "yuv:640x480";
constexpr uint32_t kFirstPartyCamera = 0x83000081;
constexpr Area kCentre = {0.4, 0.4, 0.2, 0.2};
constexpr double kBlackLevel = 64;

Texts GreyWall(Texts more = {}) {
  more.insert(more.end(), {"vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0"});
  return more;
}

double Level(const Photo& photo) { return MeasurePatch(photo.image(), kCentre).green - kBlackLevel; }
uint8_t AeState(const Photo& photo) { return photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE); }
uint8_t AwbState(const Photo& photo) { return photo.Get<uint8_t>(ANDROID_CONTROL_AWB_STATE); }
int64_t ExposureTime(const Photo& photo) { return photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME); }
int32_t Iso(const Photo& photo) { return photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY); }
double TotalExposure(const Photo& photo) { return 1e-9 * ExposureTime(photo) * Iso(photo); }
double Luma(const Photo& photo, const Area& area = {}) { return MeasurePatch(photo.image(), area).luma; }
std::vector<float> Gains(const Photo& photo) {
  const auto gains = photo.result->Get<float>(ANDROID_COLOR_CORRECTION_GAINS);
  return {gains.begin(), gains.end()};
}

template <typename T>
void Put(hal::CaptureRequest& request, uint32_t tag, std::vector<T> values) {
  request.settings->Set(tag, std::span<const T>(values));
}

PhotoSession::EditRequest Trigger(uint8_t trigger) {
  return [=](int index, hal::CaptureRequest& request) {
    if (index == 0) Put<uint8_t>(request, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, {trigger});
  };
}

// Whether the state goes through `searching` to `converged` within that many frames.
bool SearchesAndConverges(PhotoSession& session, uint8_t (*state)(const Photo&), uint8_t searching, uint8_t converged,
                          int limit) {
  bool searched = false;
  return session.SkipUntil(
      [&](const Photo& photo) {
        searched = searched || state(photo) == searching;
        return searched && state(photo) == converged;
      },
      limit);
}

class FollowsTheLightTest : public testing::TestWithParam<std::pair<uint32_t, const char*>> {};

TEST_P(FollowsTheLightTest, ExposureAndWhiteBalanceSettleAfterAStep) {
  const auto [camera, property] = GetParam();
  LoadedDevice device(kTablet,
                      GreyWall({property, "vendor.camera.sim.lux=1600", "vendor.camera.sim.color_temperature=3000"}));
  const auto session = device.Open(camera, {kRaw, kYuv});
  ASSERT_TRUE(session->Settle());
  session->Skip(5);
  const double level = Level(session->Take());
  for (const char* const lux : {"100", "1600"}) {
    device.SetProperty(kLux, lux);
    ASSERT_TRUE(SearchesAndConverges(*session, AeState, ANDROID_CONTROL_AE_STATE_SEARCHING,
                                     ANDROID_CONTROL_AE_STATE_CONVERGED, 60))
        << lux;
    EXPECT_NEAR(Level(session->Take()) / level, 1, 0.1) << lux;
  }
  device.SetProperty(kKelvin, "6500");
  ASSERT_TRUE(SearchesAndConverges(*session, AwbState, ANDROID_CONTROL_AWB_STATE_SEARCHING,
                                   ANDROID_CONTROL_AWB_STATE_CONVERGED, 90));
  const Patch grey = MeasurePatch(session->Take().image(1), kCentre);
  EXPECT_NEAR(grey.red / grey.green, 1, 0.05);
  EXPECT_NEAR(grey.blue / grey.green, 1, 0.05);
}

INSTANTIATE_TEST_SUITE_P(Graphs, FollowsTheLightTest,
                         testing::Values(std::pair(0, "vendor.camera.debug.enable_ae_decider_node=false"),
                                         std::pair(1, "vendor.camera.debug.enable_ae_decider_node=true")));

TEST(ChartTest, ExposureAndWhiteBalanceSettleWithinTwoSeconds) {
  LoadedDevice device;
  EXPECT_TRUE(device.Open(0, {kYuv})->Settle(60));
}

// There much of the red and blue noise lies below black.
TEST(CandlelightTest, GreyStaysGrey) {
  constexpr double kCast = 5;
  LoadedDevice device(kTablet, GreyWall({"vendor.camera.sim.lux=1"}));
  const auto session = device.Open(0, {kYuv});
  session->Skip(20);
  for (const double left : {0.05, 0.4}) {
    const Photo photo = session->Take();
    EXPECT_NEAR(Gains(photo)[0], 2, 0.2);  // as in daylight of this colour
    const Patch grey = MeasurePatch(photo.image(), {left, 0.3, 0.2, 0.4});
    EXPECT_NEAR(grey.red, grey.green, kCast) << left;
    EXPECT_NEAR(grey.blue, grey.green, kCast) << left;
  }
}

TEST(LearnedExposureTest, TheLoopSettlesBesideIt) {
  LoadedDevice device(kTablet, GreyWall({"vendor.camera.debug.enable_large_ml_ae_model=true"}));
  EXPECT_TRUE(device.Open(0, {kYuv})->Settle());
}

TEST(ManualControlsTest, EachRequestGetsItsOwnExposureAndGains) {
  LoadedDevice device(kTablet, GreyWall());
  const auto session = device.Open(0, {kRaw});
  session->SetExposure(10'000'000, 400);
  session->Set(
      {"android.control.awbMode=0", "android.colorCorrection.mode=0", "android.colorCorrection.gains=2,1,1,1.5"});
  const auto time_of = [](int index) -> int64_t { return index % 2 == 0 ? 5'000'000 : 10'000'000; };
  const Photos photos = session->TakeSeries(8, [&](int index, hal::CaptureRequest& request) {
    Put<int64_t>(request, ANDROID_SENSOR_EXPOSURE_TIME, {time_of(index)});
  });
  for (int index = 0; const Photo& photo : photos) {
    SCOPED_TRACE(index);
    EXPECT_NEAR(1.0 * ExposureTime(photo) / time_of(index), 1, 0.01);
    EXPECT_NEAR(Iso(photo), 400, 4);
    EXPECT_EQ(AeState(photo), ANDROID_CONTROL_AE_STATE_INACTIVE);
    EXPECT_THAT(Gains(photo), testing::Pointwise(testing::FloatNear(0.01), {2.0F, 1.0F, 1.0F, 1.5F}));
    if (index % 2 == 1) EXPECT_NEAR(Level(photo) / Level(photos[index - 1]), 2, 0.1);
    ++index;
  }
}

// Later ones may get that of the request before, when exposure misses the sensor's deadline.
TEST(ManualControlsTest, TheFirstRequestsGetTheirOwnExposureFromTheDeciderToo) {
  LoadedDevice device(kTablet, {"vendor.camera.debug.enable_ae_decider_node=true"});
  const auto session = device.Open(0, {kYuv});
  session->SetExposure();
  const std::vector<int64_t> times = {5'000'000, 10'000'000, 20'000'000};
  const Photos photos = session->Skip(times.size(), [&](int index, hal::CaptureRequest& request) {
    Put<int64_t>(request, ANDROID_SENSOR_EXPOSURE_TIME, {times[index]});
  });
  for (size_t i = 0; i < times.size(); ++i) EXPECT_NEAR(1.0 * ExposureTime(photos[i]) / times[i], 1, 0.01) << i;
}

TEST(ManualControlsTest, AfterALongExposureTheNextPictureDoesNotWaitForAnother) {
  constexpr int64_t kLong = 1'000'000'000;
  LoadedDevice device;
  const auto session = device.Open(0, {kYuv});
  session->SetExposure();
  session->Skip(4);
  const Photo exposed = session->Take(
      [](int, hal::CaptureRequest& request) { Put<int64_t>(request, ANDROID_SENSOR_EXPOSURE_TIME, {kLong}); });
  EXPECT_LT(session->Take().shutter_ns - exposed.shutter_ns, 2.5 * kLong);
}

TEST(ManualControlsTest, OneStopOfCompensationDoublesTheLevel) {
  LoadedDevice device(kTablet, GreyWall());
  const auto session = device.Open(0, {kRaw});
  ASSERT_TRUE(session->Settle());
  session->Skip(5);
  const double level = Level(session->Take());
  session->Set({"android.control.aeExposureCompensation=6"});
  ASSERT_TRUE(SearchesAndConverges(*session, AeState, ANDROID_CONTROL_AE_STATE_SEARCHING,
                                   ANDROID_CONTROL_AE_STATE_CONVERGED, 60));
  EXPECT_NEAR(Level(session->Take()) / level, 2, 0.3);
}

TEST(MeteringTest, WhatThePictureDoesNotShowDoesNotCount) {
  LoadedDevice device;
  const auto session = device.Open(0, {kYuv});
  for (const int zoom : {1, 3, 5}) {
    session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
    session->Skip(30);
    EXPECT_NEAR(Luma(session->Take()), 120, 20) << zoom;
  }
}

// Fields that reflect from 3 to 90 % of the light. By the light on the phone, the two lightest are not grey.
TEST(MeteringTest, WhatIsTouchedBecomesMiddleGreyUnlessItIsWhite) {
  constexpr struct {
    double zoom;
    int patch;
    double luma;
  } kTouched[] = {
      {1, kWhitePatch, 214}, {1, kMidGreyPatch, 133}, {1, kBlackPatch, 133}, {1.4, 19, 196}, {1.4, 22, 133}};
  LoadedDevice device;
  const auto array = device.camera(0).characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  const auto session = device.Open(0, {kYuv});
  for (const auto& [zoom, patch, luma] : kTouched) {
    const Area area = ChartPatchArea(patch, zoom);
    session->Set(
        {fmt::format("android.control.zoomRatio={}", zoom),
         fmt::format("android.control.aeRegions={:.0f},{:.0f},{:.0f},{:.0f},1000", area.left * array[2],
                     area.top * array[3], (area.left + area.width) * array[2], (area.top + area.height) * array[3])});
    session->Skip(30);
    EXPECT_NEAR(Luma(session->Take(), area), luma, 6) << "patch " << patch << ", zoom " << zoom;
  }
}

TEST(MeteringTest, CompensationCountsInFullWhereThePictureIsWashedOut) {
  LoadedDevice device;
  const auto session = device.Open(0, {kYuv});
  session->Skip(30);
  const double total = TotalExposure(session->Skip(1)[0]);
  for (const int stops : {2, -2}) {
    session->Set({fmt::format("android.control.aeExposureCompensation={}", 6 * stops)});
    EXPECT_NEAR(std::log2(TotalExposure(session->Skip(40).back()) / total), stops, 0.3);
  }
}

// Gain comes before longer frames, in which what moves would blur.
TEST(MeteringTest, IndoorsThePreviewKeepsItsFrameRate) {
  LoadedDevice device(kTablet, GreyWall({"vendor.camera.sim.lux=400"}));
  const auto session = device.Open(0, {kYuv});
  ASSERT_TRUE(session->Settle());
  const Photo photo = std::move(session->Skip(5).back());
  EXPECT_LE(ExposureTime(photo), 33'400'000);
  EXPECT_LE(photo.Get<int64_t>(ANDROID_SENSOR_FRAME_DURATION), 33'400'000);
  EXPECT_GT(Iso(photo), 150);
}

// Each frame is closer to what it becomes in the end than the one before, and it does not take long, however the light
// has changed before.
TEST(TransitionsTest, ThePreviewFollowsTheLightWithoutSwinging) {
  constexpr int kSettled = 15;
  LoadedDevice device(kTablet, {"vendor.camera.sim.lux=400"});
  const auto session = device.Open(0, {kYuv});
  ASSERT_TRUE(session->Settle());
  for (const char* const lux : {"50", "3000", "400", "100", "25", "1600", "10000"}) {
    device.SetProperty(kLux, lux);
    std::vector<double> distances;
    for (const Photo& photo : session->TakeSeries(40)) distances.push_back(Luma(photo));
    for (double& luma : distances) luma = std::abs(luma - distances.back());
    for (auto at = std::ranges::max_element(distances) + 1; at != distances.end(); ++at) {
      const auto frame = at - distances.begin();
      EXPECT_LE(*at, frame < kSettled ? at[-1] + 2 : 4) << lux << " lux, frame " << frame;
    }
  }
}

// Not white, and not of the wrong colour, while both settle anew.
TEST(TransitionsTest, ANewSessionGoesOnWhereTheLastOneWas) {
  LoadedDevice device;
  device.SetProperty(kKelvin, "3000");
  Patch before;
  for (const char* const stream : {kYuv, "yuv:1280x960"}) {
    const auto session = device.Open(0, {stream});
    if (before.luma == 0) session->Skip(60);
    const std::vector<Photo> photos = session->TakeSeries(8);
    if (before.luma == 0) before = MeasurePatch(photos.back().image());
    for (const Photo& photo : photos) {
      const Patch patch = MeasurePatch(photo.image());
      EXPECT_NEAR(patch.luma, before.luma, 8) << photo.number;
      EXPECT_NEAR(patch.red - patch.blue, before.red - before.blue, 8) << photo.number;
    }
  }
}

// Also when that is lost, or was one of many.
TEST(TransitionsTest, APhotoWithSettingsOfItsOwnLeavesThePreviewAsItIs) {
  LoadedDevice device;
  const auto session = device.Open(0, {kYuv});
  session->Skip(60);
  const Patch before = MeasurePatch(session->Take().image());
  const auto expose_itself = [](hal::CaptureRequest& request, int64_t time) {
    Put<uint8_t>(request, ANDROID_CONTROL_AE_MODE, {ANDROID_CONTROL_AE_MODE_OFF});
    Put<int64_t>(request, ANDROID_SENSOR_EXPOSURE_TIME, {time});
    Put<int32_t>(request, ANDROID_SENSOR_SENSITIVITY, {400});
    Put<uint8_t>(request, ANDROID_CONTROL_AWB_MODE, {ANDROID_CONTROL_AWB_MODE_SHADE});
  };
  for (const int64_t time : {500'000'000, 1'000'000}) {
    for (const bool flushed : {false, true}) {
      if (flushed) {
        session->watched().Submit([&](hal::CaptureRequest& request) { expose_itself(request, time); });
        session->watched().Flush();
      }
      const std::vector<Photo> photos = session->TakeSeries(12, [&](int index, hal::CaptureRequest& request) {
        if (!flushed && index < 2) expose_itself(request, time);
      });
      for (const Photo& photo : std::span(photos).subspan(flushed ? 0 : 2)) {
        const Patch patch = MeasurePatch(photo.image());
        EXPECT_NEAR(patch.luma, before.luma, 8) << time << ", " << photo.number;
        EXPECT_NEAR(patch.red - patch.blue, before.red - before.blue, 8) << time << ", " << photo.number;
      }
    }
  }
}

TEST(TransitionsTest, LocksHoldThroughAChangeOfLight) {
  LoadedDevice device(kTablet, GreyWall());
  const auto session = device.Open(0, {kYuv});
  ASSERT_TRUE(session->Settle());
  session->Set({"android.control.aeLock=1", "android.control.awbLock=1"});
  const Photos first = session->Skip(1);
  EXPECT_EQ(AeState(first[0]), ANDROID_CONTROL_AE_STATE_LOCKED);
  EXPECT_EQ(AwbState(first[0]), ANDROID_CONTROL_AWB_STATE_LOCKED);
  device.SetProperty(kLux, "100");
  device.SetProperty(kKelvin, "3000");
  for (const Photo& photo : session->Skip(15)) {
    EXPECT_EQ(ExposureTime(photo), ExposureTime(first[0]));
    EXPECT_EQ(Iso(photo), Iso(first[0]));
    EXPECT_EQ(Gains(photo), Gains(first[0]));
  }
  session->Set({"android.control.aeLock=0", "android.control.awbLock=0"});
  EXPECT_EQ(AeState(session->Skip(1)[0]), ANDROID_CONTROL_AE_STATE_SEARCHING);
}

TEST(TransitionsTest, PrecaptureBeginsInItsOwnResultAndEndsByItselfOrByACancel) {
  LoadedDevice device(kTablet, GreyWall());
  const auto session = device.Open(0, {kYuv});
  const Photos cancelled = session->Skip(3, [](int index, hal::CaptureRequest& request) {
    constexpr uint8_t kTriggers[] = {ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START,
                                     ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_IDLE,
                                     ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL};
    Put<uint8_t>(request, ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, {kTriggers[index]});
  });
  EXPECT_EQ(AeState(cancelled[1]), ANDROID_CONTROL_AE_STATE_PRECAPTURE);
  EXPECT_NE(AeState(cancelled[2]), ANDROID_CONTROL_AE_STATE_PRECAPTURE);

  EXPECT_EQ(AeState(session->Skip(1, Trigger(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START))[0]),
            ANDROID_CONTROL_AE_STATE_PRECAPTURE);
  EXPECT_TRUE(
      session->SkipUntil([](const Photo& photo) { return AeState(photo) == ANDROID_CONTROL_AE_STATE_CONVERGED; }, 60));
}

// The spectral sensor tells of the lamp; without one the bands in the rows of a frame, if that takes long enough to be
// read out. Flicker detection gets the rows for the first-party application only, exposure gets them for all.
TEST(AntibandingTest, AutoArrivesAtAMultipleOfTheLampsPeriod) {
  const struct {
    int mains_hz;
    bool spectral_sensor;
    bool first_party;
    const char* stream;
  } kCases[] = {{50, true, false, kYuv}, {60, false, true, "yuv:1920x1080"}, {50, false, false, "yuv:1920x1080"}};
  for (const auto& [mains_hz, spectral_sensor, first_party, stream] : kCases) {
    SCOPED_TRACE(fmt::format("{} Hz, spectral sensor {}, first party {}", mains_hz, spectral_sensor, first_party));
    LoadedDevice device(kTablet,
                        GreyWall({"vendor.camera.sim.lux=150", fmt::format("vendor.camera.sim.mains_hz={}", mains_hz),
                                  fmt::format("vendor.camera.debug.enable_spectral={}", spectral_sensor)}));
    // At that rate the longest exposure is no multiple by chance.
    const auto session = device.Open(0, {stream},
                                     {.settings = {fmt::format("{:#x}={}", kFirstPartyCamera, +first_party),
                                                   "android.control.aeTargetFpsRange=27,27"}});
    const auto is_multiple = [&](const Photo& photo) {
      const double periods = ExposureTime(photo) * 2e-9 * mains_hz;
      return periods > 0.5 && std::abs(periods - std::round(periods)) < 0.02;
    };
    session->Set({"android.control.aeAntibandingMode=0"});
    ASSERT_TRUE(session->Settle());
    EXPECT_FALSE(is_multiple(session->Skip(1)[0]));
    session->Set({"android.control.aeAntibandingMode=3"});
    EXPECT_TRUE(session->SkipUntil(is_multiple, 60));
    for (const Photo& photo : session->Skip(5)) {
      EXPECT_TRUE(is_multiple(photo)) << ExposureTime(photo);
      EXPECT_EQ(photo.Get<uint8_t>(ANDROID_STATISTICS_SCENE_FLICKER),
                mains_hz == 50 ? ANDROID_STATISTICS_SCENE_FLICKER_50HZ : ANDROID_STATISTICS_SCENE_FLICKER_60HZ);
    }
  }
}

TEST(AntibandingTest, AutoIsTheDefault) {
  LoadedDevice device;
  EXPECT_EQ(device.Open(0, {kYuv})->Skip(1)[0].Get<uint8_t>(ANDROID_CONTROL_AE_ANTIBANDING_MODE),
            ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO);
}

TEST(MeteringRegionTest, ComesBackAsItIsUsed) {
  LoadedDevice device(kTablet, GreyWall());
  const auto session = device.Open(0, {kYuv});
  const std::pair<std::string, std::vector<int32_t>> kCases[] = {
      {"1100,1100,1400,1300,5", {1100, 1100, 1400, 1300, 5}},
      {"900,900,1400,3000,5", {1000, 1000, 1400, 1600, 5}},
      {"1100,1100,1400,1300,5,1500,1200,1600,1300,7", {1100, 1100, 1400, 1300, 5}},
      {"0,0,900,900,5", {0, 0, 0, 0, 0}},
  };
  for (const auto& [sent, used] : kCases) {
    session->Set({"android.scaler.cropRegion=1000,1000,800,600", "android.control.aeRegions=" + sent});
    const Photo photo = std::move(session->Skip(1).front());
    EXPECT_THAT(photo.result->Get<int32_t>(ANDROID_CONTROL_AE_REGIONS), testing::ElementsAreArray(used)) << sent;
  }
  // A lens that cannot move follows no region, and neither does white balance.
  session->Set({"android.control.afRegions=1100,1100,1400,1300,5", "android.control.awbRegions=1100,1100,1400,1300,5"});
  const Photo photo = std::move(session->Skip(1).front());
  EXPECT_FALSE(photo.result->Contains(ANDROID_CONTROL_AF_REGIONS));
  EXPECT_FALSE(photo.result->Contains(ANDROID_CONTROL_AWB_REGIONS));
}

TEST(HostileSettingsTest, EveryRequestEndsAndTheNextGoodOnesConverge) {
  constexpr int32_t kMin = std::numeric_limits<int32_t>::min();
  constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
  LoadedDevice device(kTablet, GreyWall());
  const auto session = device.Open(0, {kYuv});
  const auto spoil = [&]<typename T>(uint32_t tag, std::vector<T> values) {
    for (int repeat = 0; repeat < 2; ++repeat) {
      session->watched().Submit([&](hal::CaptureRequest& request) { Put(request, tag, values); });
    }
  };
  for (const uint32_t tag : {ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AWB_MODE, ANDROID_FLASH_MODE}) {
    spoil(tag, std::vector<uint8_t>{200});
  }
  for (const uint32_t tag : {ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AWB_REGIONS}) {
    spoil(tag, std::vector{900, 900, 100, 100, 1});
    spoil(tag, std::vector{kMin, kMin, kMax, kMax, kMax});
  }
  spoil(ANDROID_SCALER_CROP_REGION, std::vector{0, 0, 640});
  spoil(ANDROID_SCALER_CROP_REGION, std::vector{kMax, kMax, kMax, kMax});
  session->watched().WaitUntilAllEnded();
  EXPECT_EQ(session->watched().counts().ended, session->watched().counts().accepted);
  EXPECT_TRUE(session->Settle());
  device.warnings().Take();
}

TEST(LostStatisticsTest, CostNoRequestAndExposureFollowsTheLightAfterwards) {
  constexpr uint32_t kFrameStart = 0, kFrameEnd = 1, kExposureStatistics = 4;
  LoadedDevice device(kTablet, GreyWall());
  device.warnings().TolerateLostFrames();  // the session's report may come after its close
  const auto session = device.Open(0, {kYuv});
  ASSERT_TRUE(session->Settle());
  for (const uint32_t event : {kFrameStart, kFrameEnd, kExposureStatistics}) {
    imaging_driver::Machine::Get().HoldEvent("z3aa", event, 3);
    session->Skip(12);
  }
  device.SetProperty(kLux, "100");
  EXPECT_TRUE(SearchesAndConverges(*session, AeState, ANDROID_CONTROL_AE_STATE_SEARCHING,
                                   ANDROID_CONTROL_AE_STATE_CONVERGED, 60));
  EXPECT_FALSE(device.warnings().Take().empty());
}

}  // namespace
}  // namespace host
