// Focus, optical stabilisation and ranging of the bench's wide camera, judged by results, pictures and devices.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <ranges>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "host/test_support/resources.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/android/services/simulated_services.h"
#include "platform/imaging_driver/lens_registers.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

using imaging_driver::Machine;
using testing::Each;

constexpr uint32_t kLogical = 0, kFront = 1, kWide = 2;
constexpr uint32_t kPdDebugRequest = 0x83000011;
constexpr uint32_t kPdDebugData = 0x83000126;
constexpr uint32_t kSyncedDacSamples = 0x8300009a;
constexpr uint32_t kDacSampleCodes = 0x8300009c;
constexpr uint32_t kRangingDistances = 0x830000c7;
constexpr uint32_t kLensTemperature = 0x830000ec;
constexpr uint32_t kLtcOffset = 0x830000ed;
constexpr char kRaw[] = "raw10:1280x960";

uint8_t StateOf(const Photo& photo) { return photo.Get<uint8_t>(ANDROID_CONTROL_AF_STATE); }
float DistanceOf(const Photo& photo) { return photo.Get<float>(ANDROID_LENS_FOCUS_DISTANCE); }
auto HasState(uint8_t state) {
  return [state](const Photo& photo) { return StateOf(photo) == state; };
}
float LensDiopters(const char* sensor = "sensor-bench-wide") {
  return *Machine::Get().module(sensor).lens().focus_diopters;
}

// One request with the trigger, and its state.
uint8_t Trigger(PhotoSession& session, int trigger) {
  session.Set({fmt::format("android.control.afTrigger={}", trigger)});
  const uint8_t state = StateOf(session.Skip(1).front());
  session.Set({"android.control.afTrigger=0"});
  return state;
}

void FocusByHand(PhotoSession& session, float diopters) {
  session.Set({"android.control.afMode=0", fmt::format("android.lens.focusDistance={}", diopters)});
}

TEST(FocusTest, ATriggerFocusesTheBlurredSceneAndACancelLetsGo) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  FocusByHand(*session, 10);
  session->Skip(8);
  const double blurred = MeasureSharpness(session->Take().image(), ChartPatchArea(kWhitePatch));

  session->Set({"android.control.afMode=1"});
  for (const Photo& photo : session->Skip(8)) EXPECT_EQ(StateOf(photo), ANDROID_CONTROL_AF_STATE_INACTIVE);
  EXPECT_EQ(Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN);
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED), 90));

  const Photo sharp = session->Take();
  EXPECT_NEAR(DistanceOf(sharp), 2, 0.4);
  EXPECT_NEAR(LensDiopters(), 2, 0.4);
  EXPECT_EQ(sharp.Get<uint8_t>(ANDROID_LENS_STATE), ANDROID_LENS_STATE_STATIONARY);
  EXPECT_GT(MeasureSharpness(sharp.image(), ChartPatchArea(kWhitePatch)), 3 * blurred);
  EXPECT_EQ(Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_CANCEL), ANDROID_CONTROL_AF_STATE_INACTIVE);
}

TEST(FocusTest, ATriggerMayComeWithItsMode) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  session->Set({"android.control.afMode=4"});
  session->Skip(4);
  session->Set({"android.control.afMode=1"});
  EXPECT_EQ(Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN);
  EXPECT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED), 90));
}

TEST(FocusTest, ContinuousFocusFollowsTheSubjectUntilItIsLocked) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  session->Set({"android.control.afMode=4"});
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED), 120));
  EXPECT_NEAR(LensDiopters(), 2, 0.4);

  bench.SetProperty("vendor.camera.sim.subject_diopters", "6");
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN), 20));
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED), 100));
  EXPECT_NEAR(LensDiopters(), 6, 0.4);

  EXPECT_EQ(Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
  bench.SetProperty("vendor.camera.sim.subject_diopters", "1");
  for (const Photo& photo : session->Skip(10)) {
    EXPECT_EQ(StateOf(photo), ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
    EXPECT_EQ(photo.Get<uint8_t>(ANDROID_LENS_STATE), ANDROID_LENS_STATE_STATIONARY);
    EXPECT_NEAR(DistanceOf(photo), 6, 0.4);
  }
  EXPECT_NEAR(LensDiopters(), 6, 0.4);
}

TEST(FocusTest, FocusFollowsTheSubjectWithEveryLensAndNotTheLight) {
  struct Step {
    float diopters;
    const char* lux;
    const char* zoom;
    const char* sensor;
  };
  constexpr Step kSteps[] = {
      {2, "200", "1", "sensor-bench-wide"},          {2, "1600", "1", "sensor-bench-wide"},
      {2.5F, "200", "1", "sensor-bench-wide"},       {2.5F, "200", "6", "sensor-bench-tele"},
      {1, "200", "6", "sensor-bench-tele"},          {0.5F, "200", "6", "sensor-bench-tele"},
      {0.5F, "25", "0.5", "sensor-bench-ultrawide"},
  };
  constexpr float kSharp = 0.3F;
  LoadedDevice bench(kBench);
  bench.warnings().TolerateLostFrames();  // a sensor that joins loses its second frame
  const auto session = bench.Open(kLogical, {"yuv:320x240"});
  session->Set({"android.control.afMode=4"});
  float focused_at = -1;
  for (const Step& step : kSteps) {
    SCOPED_TRACE(fmt::format("{} dioptres, {} lux, zoom {}", step.diopters, step.lux, step.zoom));
    bench.SetProperty("vendor.camera.sim.subject_diopters", fmt::format("{}", step.diopters));
    bench.SetProperty("vendor.camera.sim.lux", step.lux);
    session->Set({fmt::format("android.control.zoomRatio={}", step.zoom)});
    const bool has_moved = std::exchange(focused_at, step.diopters) != step.diopters;
    const std::vector<Photo> photos = session->Skip(has_moved ? 50 : 20);
    EXPECT_NEAR(LensDiopters(step.sensor), step.diopters, kSharp);
    EXPECT_EQ(StateOf(photos.back()), ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED);
    if (!has_moved) EXPECT_THAT(photos, Each(testing::Truly(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED))));
  }

  for (int tenths = 5; tenths <= 20; ++tenths) {
    bench.SetProperty("vendor.camera.sim.subject_diopters", fmt::format("{}", tenths / 10.));
    session->Skip(3);
  }
  session->Skip(60);
  EXPECT_NEAR(LensDiopters("sensor-bench-ultrawide"), 2, kSharp);

  session->Set({"android.control.afMode=1"});
  Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START);
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED), 60));
  session->Set({"android.control.zoomRatio=6"});
  EXPECT_EQ(StateOf(session->Skip(40).back()), ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED);
  EXPECT_NEAR(LensDiopters("sensor-bench-tele"), 2, kSharp);
}

TEST(FocusTest, WhereNothingHasContrastASearchEndsWhereTheLaserSeesTheSubject) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0",
                              "vendor.camera.sim.subject_diopters=3", "vendor.camera.debug.force_pd_node_on=false"});
  const auto session = bench.Open(kWide, {"yuv:320x240"});
  session->Set({"android.control.afMode=4"});
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED), 60));
  EXPECT_NEAR(LensDiopters(), 3, 0.1);
  EXPECT_THAT(session->Skip(20), Each(testing::Truly(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED))));
}

TEST(FocusTest, ASubjectNearerThanTheLensCanFocusIsNotInFocus) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.subject_diopters=12"});
  const auto session = bench.Open(kWide, {"yuv:320x240"});
  session->Set({"android.control.afMode=1"});
  Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START);
  EXPECT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED), 90));
  EXPECT_NEAR(LensDiopters(), 10, 0.2);
}

TEST(FocusTest, EveryLensReachesTheDistancesThatItsCameraOffers) {
  struct Lens {
    uint32_t camera;
    const char* zoom;
    const char* sensor;
  };
  constexpr Lens kLenses[] = {
      {2, "1", "sensor-bench-wide"}, {3, "0.5", "sensor-bench-ultrawide"}, {4, "6", "sensor-bench-tele"}};
  LoadedDevice bench(kBench);
  bench.warnings().TolerateLostFrames();  // a sensor that joins loses its second frame
  const auto session = bench.Open(kLogical, {"yuv:320x240"});
  for (const Lens& lens : kLenses) {
    session->Set({fmt::format("android.control.zoomRatio={}", lens.zoom)});
    const float closest = bench.camera(kLogical)
                              .PhysicalCharacteristics(lens.camera)
                              ->Get<float>(ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE)[0];
    for (const float diopters : {closest, 2.0F}) {
      SCOPED_TRACE(fmt::format("{} at {}", lens.sensor, diopters));
      FocusByHand(*session, diopters);
      EXPECT_NEAR(DistanceOf(session->Skip(20).back()), diopters, 0.05);
      EXPECT_NEAR(LensDiopters(lens.sensor), diopters, 0.05);
    }
  }
}

TEST(FocusTest, AManualDistanceIsReachedAndCompensatedForAWarmSensor) {
  LoadedDevice bench(kBench,
                     {"vendor.camera.debug.enable_ltc_vcm_offset_metadata=true",
                      "vendor.camera.debug.enable_vcm_temperature=true", "vendor.camera.sim.sensor_celsius=50"});
  const auto session = bench.Open(kWide, {kRaw});
  FocusByHand(*session, 10);
  session->Set({fmt::format("{:#x}=1", kSyncedDacSamples)});
  session->Skip(12);
  const Photo closest = session->Take();
  EXPECT_EQ(closest.Get<int32_t>(kLtcOffset), 10);
  EXPECT_EQ(closest.Get<float>(kLensTemperature), 35);
  EXPECT_EQ(closest.Get<int32_t>(kDacSampleCodes), imaging_driver::actuator_registers::kMacroCode + 10);

  FocusByHand(*session, 3.5);
  const std::vector<Photo> photos = session->Skip(8);
  EXPECT_EQ(photos.front().Get<uint8_t>(ANDROID_LENS_STATE), ANDROID_LENS_STATE_MOVING);
  EXPECT_EQ(photos.back().Get<uint8_t>(ANDROID_LENS_STATE), ANDROID_LENS_STATE_STATIONARY);
  EXPECT_NEAR(DistanceOf(photos.back()), 3.5, 0.05);
  EXPECT_EQ(StateOf(photos.back()), ANDROID_CONTROL_AF_STATE_INACTIVE);
}

// From the trigger to the lock, at a subject that is far from where the lens is.
int CountFramesToLock(uint32_t camera, const char* zoom, bool with_phase_detection) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.subject_diopters=7",
                              fmt::format("vendor.camera.debug.force_pd_node_on={}", with_phase_detection)});
  bench.warnings().TolerateLostFrames();  // a sensor that joins loses its second frame
  const auto session = bench.Open(camera, {"yuv:320x240"});
  session->SetExposure();
  session->Set({"android.control.afMode=1", fmt::format("android.control.zoomRatio={}", zoom)});
  session->Skip(8);
  Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START);
  int frames = 1;
  while (frames < 90 && StateOf(session->Skip(1).front()) != ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED) ++frames;
  return frames;
}

TEST(FocusTest, PhaseDetectionOfEachKindLocksInFewerFrames) {
  struct Lens {
    uint32_t camera;
    const char* zoom;
    const char* sensor;
  };
  for (const Lens& lens : {Lens{kWide, "1", "sensor-bench-wide"}, Lens{kLogical, "6", "sensor-bench-tele"},
                           Lens{kLogical, "0.5", "sensor-bench-ultrawide"}}) {
    SCOPED_TRACE(lens.sensor);
    constexpr int kOneStep = 5;  // of the lens, until it is measured
    EXPECT_LT(CountFramesToLock(lens.camera, lens.zoom, true) + kOneStep,
              CountFramesToLock(lens.camera, lens.zoom, false));
  }
}

TEST(FocusTest, ContrastFindsTheSubjectWithoutTheStatisticsEnginesPhaseDetection) {
  LoadedDevice bench(kBench, {"vendor.camera.debug.z3aa.pdaf.force_disable=true"});
  bench.warnings().Tolerate("Disconnecting PDAF input");
  const auto session = bench.Open(kWide, {"yuv:320x240"});
  session->SetExposure();
  session->Set({"android.control.afMode=4"});
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED), 120));
  EXPECT_NEAR(LensDiopters(), 2, 0.4);
}

// By how many pixels the right view lies to the right of the left one; there is one for each dioptre.
double MeasureDisparity(PhotoSession& session) {
  session.Set({fmt::format("{:#x}=1", kPdDebugRequest)});
  const Photo photo = std::move(session.Skip(10).back());
  const std::span<const uint8_t> debug_data = photo.result->Get<uint8_t>(kPdDebugData);
  int32_t sixteenths = 0;
  if (debug_data.size() < 2 * sizeof(sixteenths)) {
    ADD_FAILURE() << "no debug data";
  } else {
    std::memcpy(&sixteenths, debug_data.data() + sizeof(sixteenths), sizeof(sixteenths));
  }
  return sixteenths / 16.;
}

TEST(FocusTest, TheViewsAreApartByTheErrorOfTheLensOnBothSidesOfFocus) {
  LoadedDevice bench(kBench);
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  for (const float diopters : {0.5F, 2.F, 5.F}) {
    FocusByHand(*session, diopters);
    EXPECT_NEAR(MeasureDisparity(*session), diopters - 2, 0.6) << "at " << diopters;
  }
}

TEST(FocusTest, AnInjectedPictureOfTheViewsStandsForTheSensors) {
  constexpr int kWidth = 1280, kHeight = 240;  // of the phase image beside kRaw
  constexpr int kShift = 3;
  std::string row(kWidth * 5 / 4, '\0');  // four pixels are in five bytes
  for (int x = 0; x < kWidth; ++x) {
    const uint32_t texel = x / 2 + (x % 2 == 0 ? kShift : 0);
    row[x / 4 * 5 + x % 4] = static_cast<char>((texel * 2654435761U) >> 24);
  }
  const std::string path = testing::TempDir() + "views.raw";
  std::ofstream file(path);
  for (int y = 0; y < kHeight; ++y) file << row;
  file.close();

  LoadedDevice bench(kBench, {"vendor.camera.debug.z3a_network.isp_input.csi_rdma_pd_injection=true",
                              "vendor.camera.debug.csi_rdma_pd_raw_injection_image_path2=" + path});
  const auto session = bench.Open(kWide, {kRaw});
  FocusByHand(*session, 2);
  EXPECT_EQ(MeasureDisparity(*session), kShift);

  // It says so wherever the lens is, which leads nowhere, so the contrast decides.
  session->Set({"android.control.afMode=4"});
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED), 90));
  EXPECT_NEAR(LensDiopters(), 2, 0.3);
  EXPECT_THAT(session->Skip(20), Each(testing::Truly(HasState(ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED))));
}

TEST(FocusTest, TheLogicalCameraFocusesTheLensThatLeadsAfterOneThatCannot) {
  LoadedDevice bench(kBench, {"vendor.camera.bench.fixed_focus_ultrawide=true"});
  const auto session = bench.Open(kLogical, {"yuv:320x240"});
  session->SetExposure();
  session->Set({"android.control.afMode=1", "android.control.zoomRatio=0.5"});
  session->Skip(4);
  session->Set({"android.control.zoomRatio=6"});
  session->Skip(12);
  EXPECT_EQ(Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START), ANDROID_CONTROL_AF_STATE_ACTIVE_SCAN);
  ASSERT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED), 90));
  EXPECT_NEAR(LensDiopters("sensor-bench-tele"), 2, 0.4);
}

TEST(OisTest, SteadiesThePictureAndReportsEachSampleOnce) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.shake=4", "vendor.camera.sim.texture=0"});
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  Area edge = ChartPatchArea(kWhitePatch);  // its mean changes as the patch's left edge moves
  edge.left -= edge.width / 2 + 0.01;
  edge.width = 0.02;
  const auto measure_motion = [&](uint8_t mode) {
    session->Set({fmt::format("android.lens.opticalStabilizationMode={}", mode)});
    session->Skip(4);
    const std::vector<Photo> photos = session->TakeSeries(12);
    const Image first = photos.front().image();
    double sum = 0;
    for (const Photo& photo : photos) {
      EXPECT_EQ(photo.Get<uint8_t>(ANDROID_LENS_OPTICAL_STABILIZATION_MODE), mode);
      sum += std::abs(MeasurePatch(photo.image(), edge).luma - MeasurePatch(first, edge).luma);
    }
    return sum;
  };
  const double shaking = measure_motion(ANDROID_LENS_OPTICAL_STABILIZATION_MODE_OFF);
  EXPECT_LT(measure_motion(ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON), shaking / 2);

  constexpr int kFrames = 100;
  std::vector<int64_t> times;
  float widest_shift = 0;
  for (const Photo& photo : session->Skip(kFrames)) {
    std::ranges::copy(photo.result->Get<int64_t>(ANDROID_STATISTICS_OIS_TIMESTAMPS), std::back_inserter(times));
    for (const float x : photo.result->Get<float>(ANDROID_STATISTICS_OIS_X_SHIFTS))
      widest_shift = std::max(widest_shift, x);
  }
  EXPECT_GE(times.size(), 3 * kFrames);
  EXPECT_EQ(std::ranges::adjacent_find(times, std::greater_equal()), times.end());
  EXPECT_NEAR(widest_shift, 8, 0.5);  // 4 mrad at a focal length of 2000 pixels
}

TEST(RangingTest, ReportsTheSubjectsDistanceInEveryZone) {
  LoadedDevice bench(kBench, {"vendor.camera.debug.ranging_distance_enabled=true"});
  const auto session = bench.Open(kWide, {kRaw});
  const Photo photo = std::move(session->Skip(10).back());
  const std::span<const float> distances = photo.result->Get<float>(kRangingDistances);
  EXPECT_THAT(std::vector(distances.begin(), distances.end()), testing::AllOf(testing::SizeIs(16), Each(500)));
}

constexpr const char* kParts[] = {"actuator-bench-wide", "ois-bench-wide", "aperture-bench-wide", "ranging-bench-rear"};

bool IsAnyMotionSensorOn() {
  constexpr int kHandles = 8;
  return std::ranges::any_of(std::views::iota(1, kHandles),
                             [](int handle) { return platform::GetSimulatedSensors()->IsEnabled(handle); });
}

TEST(LensPartsTest, AreOffAfterTheLastCloseWithRequestsInFlightAndNothingIsKept) {
  LoadedDevice bench(kBench);
  bench.warnings().Tolerate("");  // the front end reports the frames that it loses
  Resources before{};
  for (int round = 0; round < 4; ++round) {
    SCOPED_TRACE(round);
    const bool front_first = round % 2 == 0;
    const auto front = bench.Open(kFront, {"yuv:320x240"});
    const auto wide = bench.Open(kWide, {kRaw});
    front->Skip(1);
    wide->Skip(5);
    for (const char* part : kParts) EXPECT_TRUE(Machine::Get().node(part).IsPowered()) << part;
    for (PhotoSession* const session : {front_first ? &*front : &*wide, front_first ? &*wide : &*front}) {
      EXPECT_TRUE(IsAnyMotionSensorOn());
      for (int i = 0; i < 4; ++i) session->watched().Submit();
      if (front_first) session->watched().Flush();
      session->watched().Close();
    }
    imaging_driver::WaitUntilIdle();
    for (const char* part : kParts) EXPECT_FALSE(Machine::Get().node(part).IsPowered()) << part;
    EXPECT_FALSE(IsAnyMotionSensorOn());
    const Resources now = Resources::Now();
    if (round < 2) before = now;  // what each order makes for good is there
    EXPECT_EQ(now.threads, before.threads);
    EXPECT_EQ(now.descriptors, before.descriptors);
  }
}

TEST(LensPartsTest, AStartThatAPartRefusesNamesItAndTheNextIsGood) {
  LoadedDevice bench(kBench);
  const std::vector<hal::Stream> streams = bench.MakeStreams(kWide, {kRaw});
  for (const char* const part : {"actuator-bench-wide", "ois-bench-wide", "aperture-bench-wide"}) {
    for (const uint32_t command : {QMIS_CMD_ID_DEVICE_ENABLE, QMIS_CMD_ID_REGISTER_IO}) {
      SCOPED_TRACE(testing::Message() << part << " command " << command);
      Machine::Get().FailCommand(part, command, -EIO);
      auto session = bench.camera(kWide).Open([](auto) {}, [](const auto&) {});
      ASSERT_NE(session, nullptr);
      EXPECT_NE(session->ConfigureStreams({.streams = streams}), android::OK);
      EXPECT_THAT(bench.warnings().Take(), testing::Contains(testing::HasSubstr(part)));
      session.reset();
      bench.Open(kWide, {kRaw})->Take();
    }
  }
}

TEST(LensPartsTest, OneThatStopsAnsweringCostsNoRequestAndTheScanEnds) {
  LoadedDevice bench(kBench);
  bench.warnings().Tolerate("");
  const auto session = bench.Open(kWide, {kRaw});
  session->SetExposure();
  session->Set({"android.control.afMode=1"});
  session->Skip(5);
  for (const char* part : kParts) Machine::Get().FailCommand(part, QMIS_CMD_ID_REGISTER_IO, -EIO, 1'000'000);
  Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START);
  EXPECT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_NOT_FOCUSED_LOCKED), 150));
}

TEST(LensPartsTest, FocusNeedsNoSensorService) {
  {
    LoadedDevice bench(kBench, {},
                       [] { platform::RemoveService("android.frameworks.sensorservice.ISensorManager/default"); });
    bench.warnings().Tolerate("");
    const auto session = bench.Open(kWide, {kRaw});
    session->SetExposure();
    session->Set({"android.control.afMode=1"});
    session->Skip(5);
    Trigger(*session, ANDROID_CONTROL_AF_TRIGGER_START);
    EXPECT_TRUE(session->SkipUntil(HasState(ANDROID_CONTROL_AF_STATE_FOCUSED_LOCKED), 90));
  }
  platform::ResetServices();
}

}  // namespace
}  // namespace host
