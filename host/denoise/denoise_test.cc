#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "host/phone_services.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/binder.h"
#include "platform/android/properties.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

constexpr int kNone = 0;
constexpr int kSevere = 3;

// Of a flat patch of the chart.
double Noise(const Photo& photo) { return MeasurePatch(photo.image(), ChartPatchArea(kMidGreyPatch)).noise; }
double Luma(const Photo& photo) { return MeasurePatch(photo.image(), ChartPatchArea(kMidGreyPatch)).luma; }

// With a dark picture's noise.
std::unique_ptr<PhotoSession> OpenFixed(LoadedDevice& device, const std::vector<std::string>& streams) {
  auto session = device.Open(0, streams);
  session->SetExposure(2'500'000, 1600);
  session->Set({"android.control.awbMode=5"});  // daylight
  return session;
}

TEST(Denoise, AStillSceneLosesItsNoise) {
  for (const std::string stream : {"yuv:640x480", "yuv:1920x1080", "jpeg:1280x960"}) {
    LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey"});
    const std::vector<Photo> photos = OpenFixed(tablet, {stream})->TakeSeries(11);
    EXPECT_LT(Noise(photos[10]), 0.7 * Noise(photos[0])) << stream;
    EXPECT_NEAR(Luma(photos[10]), Luma(photos[0]), 3) << stream;
  }
}

// If each pixel told by itself whether it differs by more than noise, some would keep the old brightness.
TEST(Denoise, ANewBrightnessComesWithoutBlotchesAndEvenly) {
  constexpr int kSteady = 8;
  for (const double growth : {1.03, 1.1}) {
    SCOPED_TRACE(growth);
    LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey"});
    const auto session = OpenFixed(tablet, {"yuv:1280x960"});
    const std::vector<Photo> photos = session->TakeSeries(2 * kSteady, [&](int index, hal::CaptureRequest& request) {
      const double brightness = std::pow(growth, std::max(index - kSteady, 0));
      request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, std::llround(2'500'000 * brightness));
    });
    const double step = (Luma(photos.back()) - Luma(photos[kSteady])) / (kSteady - 1);
    EXPECT_GT(step, 0.5);
    for (int i = kSteady; i < 2 * kSteady; ++i) {
      EXPECT_LT(Luma(photos[i]) - Luma(photos[i - 1]), 2 * step) << i;
      EXPECT_LT(Noise(photos[i]), 1.1 * Noise(photos[0])) << i;
    }
  }
}

// Where noise reaches the tone curve, it takes more light from the colours that have more of it.
TEST(Denoise, GreysStayGreyInTheDark) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.lux=2"});
  const auto session = tablet.Open(0, {"yuv:1280x960"});
  ASSERT_TRUE(session->Settle());
  const Image image = session->Take().image();
  for (const int grey : {kMidGreyPatch - 1, kMidGreyPatch}) {
    const Patch patch = MeasurePatch(image, ChartPatchArea(grey));
    EXPECT_NEAR(patch.red, patch.green, 4) << grey;
    EXPECT_NEAR(patch.blue, patch.green, 4) << grey;
    EXPECT_LT(patch.noise, 4) << grey;
  }
}

// The correction of the lens's falloff has doubled their noise.
TEST(Denoise, TheCornersLoseTheirsToo) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.lux=5"});
  const auto session = tablet.Open(0, {"yuv:1280x960"});
  ASSERT_TRUE(session->Settle());
  const Image image = session->Take().image();
  const double centre = MeasurePatch(image, {0.45, 0.45, 0.1, 0.1}).noise;
  for (const Area& corner : {Area{0, 0, 0.1, 0.1}, Area{0.9, 0.9, 0.1, 0.1}}) {
    EXPECT_LT(MeasurePatch(image, corner).noise, 4 * centre);
  }
}

// There the tone curve shows what noise there is most, as coloured specks.
TEST(Denoise, AlmostBlackThingsStaySmooth) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey"});
  const auto session = tablet.Open(0, {"jpeg:3264x2448"});
  for (const int gain : {100, 300}) {
    session->SetExposure(300'000'000 / gain, gain);
    const Patch corner = MeasurePatch(session->TakeSeries(5).back().image(), {0, 0, 0.05, 0.05});
    EXPECT_LT(corner.luma, 45) << gain;
    EXPECT_LT(corner.noise, 3) << gain;
  }
}

// Or a film would show where the light changes a little.
TEST(Denoise, NoGainBringsASuddenChange) {
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0"});
  const auto session = tablet.Open(0, {"yuv:1280x960"});
  double before = 0;
  for (int gain = 150; gain < 3500; gain += gain / 5) {
    session->SetExposure(300'000'000 / gain, gain);
    const double noise = MeasurePatch(session->TakeSeries(5).back().image(), {0, 0, 0.05, 0.05}).noise;
    EXPECT_GT(noise, 0.75 * before) << gain;
    before = noise;
  }
}

TEST(Denoise, AShakingSceneTooAndKeepsItsEdges) {
  constexpr int kFirst = 8, kEnd = 14;
  for (const std::string ilk : {"false", "true"}) {
    SCOPED_TRACE("ILK aligner: " + ilk);
    LoadedDevice tablet(
        kTablet, {"vendor.camera.sim.shake=4", "vendor.camera.sim.texture=0", "vendor.camera.debug.enable_ilk=" + ilk});
    const std::vector<Photo> photos = OpenFixed(tablet, {"yuv:1280x960"})->TakeSeries(kEnd);
    double rise = 0;
    for (int photo = kFirst; photo < kEnd; ++photo) {
      EXPECT_LT(Noise(photos[photo]), 0.7 * Noise(photos[0]));
      EXPECT_NEAR(Luma(photos[photo]), Luma(photos[0]), 3);
      rise += MeasureWhiteEdgeRise(photos[photo].image()) / (kEnd - kFirst);
    }
    EXPECT_GT(rise, 0.8 * MeasureWhiteEdgeRise(photos[0].image()));
  }
}

// Where the content was in the frame before, in pixels to the right, by the dumped map that the merge block got.
std::optional<int> ReadMotion(const std::filesystem::path& dumps, int frame) {
  const std::string ending = "AligmentMapInput_frame_" + std::to_string(frame) + ".dat";
  for (const auto& entry : std::filesystem::recursive_directory_iterator(dumps)) {
    std::string map;
    if (!entry.path().string().ends_with(ending) || !android::base::ReadFileToString(entry.path(), &map)) continue;
    int32_t block = 0;
    std::memcpy(&block, map.data(), sizeof(block));
    return block >> 20;
  }
  return std::nullopt;
}

// Without the stabilisers, which would steady the pictures. The frames come slowly: in a thirtieth of a second the
// phone moves too little to be told from a still one.
TEST(Denoise, TheMapsEqualTheShake) {
  constexpr int kFrames = 12;
  constexpr int kMergedWidth = 1640;  // the merge block works on pictures of half the sensor's size
  constexpr double kTolerance = 3;    // half a pixel of the level at which frames are compared, and the measurement's
  for (const std::string ilk : {"false", "true"}) {
    SCOPED_TRACE("ILK aligner: " + ilk);
    LoadedDevice tablet(
        kTablet, {"vendor.camera.sim.shake=6", "vendor.camera.sim.speed=0.25", "vendor.camera.sim.texture=0",
                  "vendor.camera.debug.enable_ilk=" + ilk, "vendor.camera.debug.force_eis_on=false",
                  "vendor.camera.debug.force_facestab_on=false", "vendor.camera.debug.force_rectiface_node_on=false",
                  "vendor.camera.debug.force_cam_data_dump_on=8",
                  "vendor.camera.debug.force_cam_data_dump_on.dynamic=" + std::to_string(kFrames),
                  "vendor.camera.debug.cam_data_dump_path=/data/vendor/camera/maps"});
    const std::filesystem::path dumps =
        android::base::GetProperty("ro.vendor.camera.root", "") + "/data/vendor/camera/maps";
    const std::vector<Photo> photos = OpenFixed(tablet, {"yuv:1280x960"})->TakeSeries(kFrames);
    const auto edge = [&](int frame) { return MeasureWhiteEdge(photos[frame].image()) * kMergedWidth; };
    double largest = 0;
    for (int frame = 2; frame < kFrames; ++frame) {  // the first request only asks whether there is to be a dump
      const double motion = edge(frame - 1) - edge(frame);
      const std::optional<int> measured = ReadMotion(dumps, frame);
      ASSERT_TRUE(measured) << frame;
      EXPECT_NEAR(*measured, motion, kTolerance) << frame;
      largest = std::max(largest, std::abs(motion));
    }
    EXPECT_GT(largest, kTolerance);
    std::filesystem::remove_all(dumps);
  }
}

// The white square runs to the right through this band, by a hundredth of the picture's width a frame.
TEST(Denoise, TheMovingSquareLeavesNoTrail) {
  constexpr double kTop = 0.855, kHeight = 0.01, kStep = 0.005;
  LoadedDevice tablet;
  const std::vector<Photo> photos = OpenFixed(tablet, {"yuv:1280x960"})->TakeSeries(18);
  const Image before = photos[6].image(), after = photos[16].image();
  const auto luma = [&](const Image& image, double left) {
    return MeasurePatch(image, {left, kTop, kStep, kHeight}).luma;
  };
  double square = 0.1;
  while (square < 0.9 && luma(after, square) < luma(before, square) + 50) square += kStep;
  ASSERT_LT(square, 0.9);
  // Where it was in the frames before, compared with the same place when it had not come yet.
  for (const double behind : {0.010, 0.015, 0.020, 0.025})
    EXPECT_LT(luma(after, square - behind), luma(before, square - behind) + 8) << behind;
}

TEST(Denoise, AHotPhoneOrAnApplicationStopsItAndLosesNoFrame) {
  LoadedDevice tablet;
  const auto session = OpenFixed(tablet, {"yuv:640x480"});
  std::vector<Photo> photos = session->TakeSeries(11);
  const double noisy = Noise(photos[0]), denoised = Noise(photos[10]);
  const auto settles_at = [&](double noise) {
    return session->SkipUntil([](const Photo&) { return false; }, 12) ||
           std::abs(Noise(session->Take()) / noise - 1) < 0.2;
  };
  for (int turn = 0; turn < 2; ++turn) {
    SetThermalLevel(kSevere);
    EXPECT_TRUE(settles_at(noisy));
    SetThermalLevel(kNone);
    EXPECT_TRUE(settles_at(denoised));
    session->Set({"android.noiseReduction.mode=0"});  // a hot phone still denoises each frame by itself
    session->Skip(12);
    EXPECT_GT(Noise(session->Take()), 1.5 * noisy);
    session->Set({"android.noiseReduction.mode=1"});
    EXPECT_TRUE(settles_at(denoised));
  }
}

TEST(Denoise, HeatingAndCoolingMayMeetFlushesAndDumpsOfTheState) {
  LoadedDevice tablet;
  tablet.warnings().Tolerate("");  // the drivers report the frames that a flush cuts off
  hal::CameraDeviceHwl& camera = tablet.camera(0).device();
  const auto session = OpenFixed(tablet, {"yuv:640x480"});
  WatchedSession& watched = session->watched();
  const ndk::ScopedFileDescriptor nowhere(open("/dev/null", O_WRONLY));
  for (int round = 0; round < 10; ++round) {
    SetThermalLevel(round / 2 % 2 == 0 ? kNone : kSevere);
    const std::jthread dump([&] { EXPECT_EQ(camera.DumpState(nowhere.get()), android::OK); });
    for (int frame = 0; frame < 5; ++frame) ASSERT_EQ(watched.Submit(), android::OK);
    const std::jthread flush([&] { watched.Flush(); });
    for (int frame = 0; frame < 5; ++frame) ASSERT_EQ(watched.Submit(), android::OK);
  }
  SetThermalLevel(kNone);
  watched.WaitUntilAllEnded();
  EXPECT_EQ(watched.counts().ended, 100);
  session->Take();
}

// Frames that the merge block does not finish are lost; those that cannot be aligned still come. Denoising starts anew.
TEST(Denoise, GoesOnAfterAFaultOfABlock) {
  constexpr int kFrames = 20;
  const struct {
    const char* block;
    uint32_t frame_end;
    int most_lost;  // of the frames in work
  } kFaults[] = {{"ztnr-merge", 1, 8}, {"ztnr-align", 2, 0}};
  LoadedDevice tablet(kTablet, {"vendor.camera.sim.timeout_scale=10"});
  tablet.warnings().TolerateLostFrames();  // the session's report may come after its close
  const auto session = OpenFixed(tablet, {"yuv:640x480"});
  const double noisy = Noise(session->Take());
  for (const auto& [block, frame_end, most_lost] : kFaults) {
    SCOPED_TRACE(block);
    session->Skip(5);
    const int good_before = session->watched().counts().good;
    imaging_driver::Machine::Get().HoldEvent(block, frame_end);
    for (int frame = 0; frame < kFrames; ++frame) ASSERT_EQ(session->watched().Submit(), android::OK);
    session->watched().WaitUntilAllEnded();
    EXPECT_GE(session->watched().counts().good - good_before, kFrames - most_lost);
    EXPECT_THAT(tablet.warnings().Take(), testing::Not(testing::IsEmpty()));
    session->Skip(10);  // However late the block came back, denoising has had time.
    EXPECT_LT(Noise(session->Take()), 0.7 * noisy);
  }
}

}  // namespace
}  // namespace host
