#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <future>
#include <random>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "host/test_support/watched_session.h"
#include "platform/android/log_reader.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/models/sensor.h"

namespace host {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::ResultOf;

constexpr uint32_t kLogical = 0, kFront = 1, kWide = 2, kUltraWide = 3, kTele = 4, kTwin = 5;

uint32_t LeadOf(const Photo& photo) {
  return photo.Get<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID) - '0';
}

void SetZoom(hal::CaptureRequest& request, float zoom) {
  request.settings->Set<float>(ANDROID_CONTROL_ZOOM_RATIO, zoom);
}

// Several are in flight.
std::vector<Photo> TakeAt(PhotoSession& session, const std::vector<float>& zooms) {
  return session.TakeSeries(zooms.size(), [&](int i, hal::CaptureRequest& request) { SetZoom(request, zooms[i]); });
}

std::vector<Photo> TakeSinglyAt(PhotoSession& session, const std::vector<float>& zooms) {
  std::vector<Photo> photos;
  for (const float zoom : zooms) photos.push_back(std::move(TakeAt(session, {zoom}).front()));
  return photos;
}

std::vector<float> Sweep(float from, float to, int count) {
  std::vector<float> zooms;
  for (int i = 0; i < count; ++i) zooms.push_back(from * std::pow(to / from, i / (count - 1.f)));
  return zooms;
}

class LogicalCamera : public testing::Test {
 protected:
  // Without the override every picture has the zoom of its own request.
  explicit LogicalCamera(std::vector<std::string> properties = {})
      : bench_(kBench, [&] {
          properties.insert(properties.end(), {"vendor.camera.sim.scene=spiral", "vendor.camera.sim.texture=0",
                                               "vendor.camera.debug.enable_request_override=false"});
          return properties;
        }()) {
    // A sensor that joins loses its second frame, and the other one then waits for it.
    bench_.warnings().TolerateLostFrames();
    bench_.warnings().Tolerate("Timestamp misaligned");  // a busy computer asks late for the first frame after a switch
  }

  std::unique_ptr<PhotoSession> OpenManual(const std::vector<std::string>& streams) {
    auto session = bench_.Open(kLogical, streams);
    session->SetExposure();
    return session;
  }

  LoadedDevice bench_;
};

TEST_F(LogicalCamera, ZoomsAcrossItsLensesAndBack) {
  bench_.SetProperty("vendor.camera.debug.multicam.enable_metadata_validation", "true");
  std::vector<float> zooms = Sweep(0.5, 16, 18);
  for (const float zoom : Sweep(14, 0.5, 16)) zooms.push_back(zoom);
  const std::vector<Photo> photos = TakeAt(*OpenManual({"yuv:640x480"}), zooms);
  for (size_t i = 0; i < zooms.size(); ++i) {
    SCOPED_TRACE(fmt::format("request {}, zoom {}", i, zooms[i]));
    EXPECT_EQ(LeadOf(photos[i]), zooms[i] < 0.998 ? kUltraWide : zooms[i] < 4.84 ? kWide : kTele);
    EXPECT_FLOAT_EQ(photos[i].Get<float>(ANDROID_CONTROL_ZOOM_RATIO), zooms[i]);
    const auto [rising, falling] = MeasureSpiral(photos[i].image());
    EXPECT_NEAR(rising / zooms[i], 1, 0.05);
    EXPECT_NEAR(falling / zooms[i], 1, 0.05);
    if (i > 0) EXPECT_GT(photos[i].shutter_ns, photos[i - 1].shutter_ns);
  }
}

TEST_F(LogicalCamera, TheWidesTwinLeadsBetweenWideAndTeleWhenPicturesAreLarge) {
  const std::vector<float> zooms = {1.5, 1.8, 2.2, 2.5, 3, 4, 3, 2.2, 1.8};
  // After a pause the old lead's last frame is long over when the sensor switches.
  for (const auto take : {TakeAt, TakeSinglyAt}) {
    const auto session = OpenManual({"yuv:1280x960"});  // in a long one the lead would stop going back and forth
    const std::vector<Photo> photos = take(*session, zooms);
    for (size_t i = 0; i < zooms.size(); ++i) {
      SCOPED_TRACE(fmt::format("request {}, zoom {}, {}", i, zooms[i], take == TakeAt ? "in flight" : "alone"));
      EXPECT_EQ(LeadOf(photos[i]), zooms[i] < 2 ? kWide : kTwin);
      EXPECT_NEAR(MeasureZoom(photos[i].image()) / zooms[i], 1, 0.05);
    }
    EXPECT_EQ(LeadOf(TakeAt(*session, {6}).front()), kTele);
  }
}

TEST_F(LogicalCamera, TheTwinTakesTheSensorOverAtOnceHoweverLongItHasRun) {
  constexpr int kBefore = 40;
  std::vector<float> zooms(kBefore, 1.5);
  zooms.resize(kBefore + 3, 2.5);
  const std::vector<Photo> photos = TakeAt(*OpenManual({"yuv:1280x960"}), zooms);
  EXPECT_EQ(LeadOf(photos[kBefore]), kTwin);
  EXPECT_LT(photos[kBefore].shutter_ns - photos[kBefore - 1].shutter_ns,
            (photos[kBefore - 1].shutter_ns - photos[0].shutter_ns) / 3);
}

TEST_F(LogicalCamera, TheSensorSwitchesBetweenTwinsWithEachRequest) {
  std::vector<float> zooms;
  for (int i = 0; i < 24; ++i) zooms.push_back(i % 2 == 0 ? 1.8 : 2.2);
  const std::vector<Photo> photos = TakeAt(*OpenManual({"yuv:1280x960"}), zooms);
  for (size_t i = 0; i < zooms.size(); ++i) {
    EXPECT_NEAR(MeasureZoom(photos[i].image()) / zooms[i], 1, 0.05)
        << "request " << i << ", led by " << LeadOf(photos[i]);
  }
}

// The sensor must not go on with the other twin's view.
TEST_F(LogicalCamera, AFlushThatMeetsASwitchBetweenTwinsDoesNotKeepTheOldView) {
  const auto session = OpenManual({"yuv:1280x960"});
  bench_.warnings().Tolerate("");  // the drivers report the frames that are cut off
  TakeAt(*session, {1.5, 1.5});
  for (int round = 0; round < 12; ++round) {
    const float zoom = round % 2 == 0 ? 2.5 : 1.5;
    for (int i = round / 2 % 3; i >= 0; --i)
      session->watched().Submit([&](hal::CaptureRequest& request) { SetZoom(request, zoom); });
    session->watched().Flush();
    const Photo photo = std::move(TakeAt(*session, {zoom, zoom}).back());
    EXPECT_NEAR(MeasureZoom(photo.image()) / zoom, 1, 0.05) << "round " << round << ", led by " << LeadOf(photo);
  }
}

// With automatic exposure, whose long frames the tele must share from its first one on.
TEST(LogicalCameraInStep, ACameraThatJoinsCostsNoFrameAndNoWarning) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral"});
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  const std::vector<float> zooms = Sweep(1, 6, 50);
  const std::vector<Photo> photos =
      session->Skip(zooms.size(), [&](int i, hal::CaptureRequest& request) { SetZoom(request, zooms[i]); });
  EXPECT_EQ(LeadOf(photos.front()), kWide);
  EXPECT_EQ(LeadOf(photos.back()), kTele);
}

// The second stage holds requests back, and yet the next must come while the one before it waits for the sensor.
class LogicalCameraOverride : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(TwoStages, LogicalCameraOverride, testing::Values("true", "false"));

TEST_P(LogicalCameraOverride, AZoomTakesEffectAFrameEarlierWhenItsRequestAsksForThat) {
  constexpr int kFirstZoomed = 12;
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral", "vendor.camera.debug.enable_request_override=true",
                              std::string("vendor.camera.debug.multicam.enable_two_stage_processing=") + GetParam()});
  const auto session = bench.Open(kLogical, {"yuv:640x480"});
  session->SetExposure();
  session->Set({"android.control.settingsOverride=1"});
  const std::vector<Photo> photos = session->TakeSeries(kFirstZoomed + 2, [](int index, hal::CaptureRequest& request) {
    SetZoom(request, index < kFirstZoomed ? 1 : 1.5);
  });
  EXPECT_NEAR(MeasureZoom(photos[kFirstZoomed - 2].image()), 1, 0.05);
  EXPECT_NEAR(MeasureZoom(photos[kFirstZoomed - 1].image()), 1.5, 0.05);
  EXPECT_EQ(photos[kFirstZoomed - 1].Get<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER), kFirstZoomed);
}

// Whichever lens leads, and for the wide in its own picture.
TEST(LogicalCameraFaces, AreReportedWhereThePicturesShowThem) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait"});
  bench.warnings().TolerateLostFrames();
  for (const float zoom : {0.6f, 2.f}) {
    const auto session = bench.Open(kLogical, {"yuv:640x480,preview", "yuv:640x480@2"});
    session->Set({fmt::format("android.control.zoomRatio={}", zoom), "android.statistics.faceDetectMode=128"});
    ASSERT_TRUE(session->SkipUntil(
        [](const Photo& photo) { return !photo.result->Get<int32_t>(ANDROID_STATISTICS_FACE_RECTANGLES).empty(); }));
    ASSERT_TRUE(session->Settle());  // The face is measured by its colour.
    const Photo photo = session->Take();
    const hal::HalCameraMetadata* const results[] = {photo.result.get(), photo.physical_results.at(kWide).get()};
    const uint32_t uncovered_faces = 0x830000a6;
    for (size_t i = 0; i < std::size(results); ++i) {
      const Area shown = MeasureFace(photo.image(i));
      for (const uint32_t tag : {uint32_t{ANDROID_STATISTICS_FACE_RECTANGLES}, uncovered_faces}) {
        const auto face = results[i]->Get<int32_t>(tag);
        ASSERT_EQ(face.size(), 4u) << "zoom " << zoom;
        EXPECT_NEAR((face[0] + face[2]) / 2. / 2560, shown.left + shown.width / 2, 0.04) << "zoom " << zoom;
        EXPECT_NEAR((face[3] - face[1]) / 1920. / shown.height, 1, 0.3) << "zoom " << zoom;
      }
    }
  }
}

// Sessions of the camera app hand their graph on. What another session did meanwhile must not show.
TEST(LogicalCameraGraph, ServesALaterSessionAsWellAsItsFirst) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral"});
  bench.warnings().TolerateLostFrames();
  const std::vector<std::string> other_sessions[] = {{}, {"yuv:640x480@4"}};
  for (const std::vector<std::string>& other : other_sessions) {
    if (!other.empty()) bench.Open(kLogical, other)->Skip(10);
    const auto session =
        bench.Open(kLogical, {"yuv:640x480"}, {.settings = {"com.vorivu.rezaz.LaunchedByCameraApp=1"}});
    session->SetExposure();
    const std::vector<float> zooms = {1, 1, 1, 2, 2, 0.6, 0.6};
    const std::vector<Photo> photos = TakeAt(*session, zooms);
    for (size_t i = 0; i < zooms.size(); ++i) {
      EXPECT_NEAR(MeasureZoom(photos[i].image()) / zooms[i], 1, 0.05)
          << "request " << i << (other.empty() ? ", first session" : ", later session");
    }
  }
}

TEST(LogicalCameraGraph, LeavesTheCamerasThatItDoesNotUseWithoutPowerInALaterSessionToo) {
  LoadedDevice bench(kBench);
  for (int i = 0; i < 2; ++i) {
    const auto session =
        bench.Open(kLogical, {"yuv:640x480@4"}, {.settings = {"com.vorivu.rezaz.LaunchedByCameraApp=1"}});
    session->Skip(3);
    EXPECT_TRUE(imaging_driver::Machine::Get().node("sensor-bench-tele").IsPowered());
    EXPECT_FALSE(imaging_driver::Machine::Get().node("sensor-bench-wide").IsPowered()) << "session " << i;
  }
}

// The sensors' images have several shapes then, and each image pipe one that suits the small pictures of all of them.
TEST(LogicalCameraGraph, EveryLensLeadsAVideoBesideAGroupOfItsTwinsPictures) {
  LoadedDevice bench(kBench);
  bench.warnings().TolerateLostFrames();
  auto streams = bench.MakeStreams(kLogical, {"yuv:1024x576,video", fmt::format("jpeg:1280x960@{}", kTwin)});
  streams[1].group_id = 0;
  WatchedSession session(bench.camera(kLogical), streams, {.settings = {"com.vorivu.rezaz.LookaheadEis=1"}});
  const std::vector<float> zooms = {0.6F, 0.6F, 1, 1, 6, 6};
  for (const float zoom : zooms) {
    EXPECT_EQ(session.Submit([&](hal::CaptureRequest& request) {
      SetZoom(request, zoom);
      std::erase_if(request.output_buffers, [&](const auto& buffer) { return buffer.stream_id != streams[0].id; });
    }),
              android::OK);
  }
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good, std::ssize(zooms));
}

TEST_F(LogicalCamera, TheTeleStopsWhileTheZoomRestsAndStartsWhenItMoves) {
  const auto session = OpenManual({"yuv:640x480"});
  const auto tele_streams = [] {
    return imaging_driver::Machine::Get().model<imaging_driver::SensorModel>("sensor-bench-tele").streaming();
  };
  session->Set({"android.control.zoomRatio=3"});
  session->Skip(10);
  EXPECT_TRUE(tele_streams());
  session->Skip(80);
  EXPECT_FALSE(tele_streams());
  session->Set({"android.control.zoomRatio=3.2"});
  session->Skip(10);
  EXPECT_TRUE(tele_streams());
}

TEST_F(LogicalCamera, ACameraThatWakesToLeadDoesNotOvertakeTheOldLead) {
  const std::vector<float> zooms = {2.5, 2.5, 6, 6, 6, 6, 1, 1, 1, 0.6, 0.6, 0.6, 6, 6, 6, 2.5, 2.5, 2.5, 2.5, 6, 6, 6};
  for (const char* stream : {"yuv:640x480", "yuv:1280x960"}) {
    const std::vector<Photo> photos = TakeAt(*OpenManual({stream}), zooms);
    for (size_t i = 0; i < zooms.size(); ++i) {
      EXPECT_NEAR(MeasureZoom(photos[i].image()) / zooms[i], 1, 0.05) << stream << ", request " << i;
    }
  }
}

TEST_F(LogicalCamera, EveryLeadTakesJpegs) {
  const auto session = OpenManual({"yuv:320x240", "jpeg:640x480"});
  for (const auto& [zoom, lead] : {std::pair(1.f, kWide), {0.6f, kUltraWide}, {6.f, kTele}}) {
    session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
    const Photo photo = session->Take();
    EXPECT_EQ(LeadOf(photo), lead);
    EXPECT_NEAR(MeasureZoom(photo.image(1)) / zoom, 1, 0.05);
  }
}

TEST_F(LogicalCamera, APhysicalStreamShowsItsOwnCamerasViewAndHasItsOwnResult) {
  const std::vector<Photo> photos = TakeAt(*OpenManual({"yuv:640x480", "yuv:640x480@4"}), std::vector(2, 1.f));
  const Photo& photo = photos.back();
  EXPECT_EQ(LeadOf(photo), kWide);
  EXPECT_NEAR(MeasureZoom(photo.image(0)), 1, 0.05);
  EXPECT_NEAR(MeasureZoom(photo.image(1)), 4, 0.2);
  ASSERT_TRUE(photo.physical_results.contains(kTele));
  EXPECT_GT(photo.physical_results.at(kTele)->Get<float>(ANDROID_LENS_FOCAL_LENGTH)[0],
            photo.Get<float>(ANDROID_LENS_FOCAL_LENGTH));
}

// Two sensors run at a time, so that the tele cannot lead beside two such streams of other cameras. Beside RAW it never
// leads.
TEST_F(LogicalCamera, PhysicalStreamsHavePicturesAlsoWhereTheTeleWouldLead) {
  const struct {
    std::vector<std::string> streams;
    float zoom;
    uint32_t lead;
  } kSessions[] = {
      {{"yuv:640x480", "yuv:640x480@3"}, 6, kTele},
      {{"yuv:640x480", "yuv:640x480@3", "yuv:640x480@2"}, 6, kWide},
      {{"yuv:640x480", "yuv:640x480@3", "raw10"}, 10, kWide},
  };
  for (const auto& [streams, zoom, lead] : kSessions) {
    SCOPED_TRACE(streams.back());
    const Photo photo = std::move(TakeAt(*OpenManual(streams), {zoom, zoom}).back());
    EXPECT_EQ(LeadOf(photo), lead);
    EXPECT_NEAR(MeasureZoom(photo.image(0)) / zoom, 1, 0.05);
    for (size_t i = 1; i < streams.size(); ++i) EXPECT_GE(photo.image(i).width, 640) << streams[i];
  }
}

// The two ends of such a link may take the cameras' frames in different orders, and then each waits for the other.
TEST_F(LogicalCamera, OnlyOneCameraOfASessionLinksItsBlocksDirectly) {
  const struct {
    std::vector<std::string> streams;
    std::vector<std::string> settings = {};
  } kSessions[] = {
      {{"yuv:1920x1080@2", "yuv:1920x1080@4"}},                                              // of both in one request
      {{"yuv:1280x960,preview", "yuv:2560x1920"}},                                           // of one after the other
      {{"yuv:1280x960,preview", "yuv:2560x1920"}, {"com.vorivu.rezaz.FirstPartyCamera=1"}},  // blended of two
  };
  for (const auto& [streams, settings] : kSessions) {
    std::atomic<int> linked = 0;
    const auto minimum = android::base::SetMinimumLogSeverity(android::base::INFO);
    platform::LogReader previous = platform::SetLogReader(
        [&](auto, std::string_view message) { linked += message.find("input medium DMA_VOTF") != message.npos; });
    bench_.Open(kLogical, streams, {.settings = settings})->Skip(1);
    platform::SetLogReader(std::move(previous));
    android::base::SetMinimumLogSeverity(minimum);
    EXPECT_EQ(linked, 1) << streams.front() << ", with " << settings.size() << " settings";
  }
}

// The ultra-wide's sensor has fewer pixels than these pictures, and the wide's photos must not suffer from that.
TEST_F(LogicalCamera, LargePicturesShowTheirZoomAndTheWidesAreAsSharpAsWhenItIsAlone) {
  const auto measure_sharpness = [&](uint32_t camera, const std::vector<float>& zooms) {
    const auto session = bench_.Open(camera, {"yuv:2560x1280,video", "jpeg:2560x1920"});
    session->SetExposure();
    std::vector<double> sharpness;
    for (const Photo& photo : TakeAt(*session, zooms)) {
      for (const int stream : {0, 1}) {
        const Image image = photo.image(stream);
        EXPECT_NEAR(MeasureZoom(image) / zooms[sharpness.size() / 2], 1, 0.02) << "camera " << camera;
        sharpness.push_back(MeasureSharpness(image));
      }
    }
    return sharpness;
  };
  const std::vector<double> alone = measure_sharpness(kWide, {1});
  const std::vector<double> logical = measure_sharpness(kLogical, {1, 0.5});
  for (const int stream : {0, 1}) EXPECT_NEAR(logical[stream] / alone[stream], 1, 0.1) << "stream " << stream;
}

// The wide and its twin have one sensor, and so one mode for what both must deliver; and the one without a stream never
// leads, as it would keep the other from delivering.
TEST_F(LogicalCamera, ALargeStreamOfOneTwinComesWhicheverCameraLeads) {
  for (const auto& [camera, lead, zoom] :
       {std::tuple{kWide, kWide, 1.f}, {kWide, kWide, 3.f}, {kTwin, kUltraWide, 1.f}, {kTwin, kTwin, 3.f}}) {
    const auto session = OpenManual({"yuv:640x480", fmt::format("yuv:2560x1920@{}", camera)});
    const Photo photo = std::move(TakeAt(*session, {zoom, zoom}).back());
    EXPECT_EQ(LeadOf(photo), lead);
    EXPECT_NEAR(MeasureZoom(photo.image(0)) / zoom, 1, 0.05);
    EXPECT_EQ(photo.image(1).width, 2560);
  }
}

// Only the wide is fast enough, and so it alone takes part.
TEST_F(LogicalCamera, RecordsSlowMotion) {
  WatchedSession session(bench_.camera(kLogical), bench_.MakeStreams(kLogical, {"yuv:1280x720,video"}),
                         {.settings = {"android.control.aeTargetFpsRange=120,120"},
                          .mode = hal::StreamConfigurationMode::kConstrainedHighSpeed});
  for (int i = 0; i < 2; ++i) EXPECT_EQ(session.SubmitBatch(4), android::OK);
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good, 8);
}

TEST_F(LogicalCamera, RegionsComeBackInTheCoordinatesOfTheRequest) {
  const auto session = bench_.Open(kLogical, {"yuv:640x480"});
  const std::vector<int32_t> region = {600, 400, 1400, 1200, 1};
  const std::string values = fmt::format("{},{},{},{},1", region[0], region[1], region[2], region[3]);
  for (const float zoom : {0.6f, 6.f}) {
    session->Set({fmt::format("android.control.zoomRatio={}", zoom), "android.control.aeRegions=" + values,
                  "android.control.afRegions=" + values});
    const Photo photo = std::move(session->Skip(3).back());
    for (const uint32_t tag : {ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AF_REGIONS}) {
      const auto result = photo.result->Get<int32_t>(tag);
      ASSERT_EQ(result.size(), region.size());
      for (int i = 0; i < 4; ++i) EXPECT_NEAR(result[i], region[i], 25) << "zoom " << zoom << ", tag " << tag;
    }
  }
}

// However long the application exposes, though that may make a bright scene white.
TEST_F(LogicalCamera, InTheDarkTheWideLeadsUntilTheZoomIsVeryLong) {
  for (const bool is_dark : {false, true}) {
    SCOPED_TRACE(is_dark ? "dark" : "bright");
    bench_.SetProperty("vendor.camera.sim.lux", is_dark ? "10" : "400");
    const auto session = bench_.Open(kLogical, {"yuv:640x480"});
    session->SetExposure(130'000'000, 3200);
    session->Skip(8);
    session->Set({"android.control.zoomRatio=6"});
    EXPECT_TRUE(session->SkipUntil([&](const Photo& photo) { return LeadOf(photo) == (is_dark ? kWide : kTele); }));
    EXPECT_EQ(LeadOf(TakeAt(*session, {9}).front()), kTele);
  }
}

TEST_F(LogicalCamera, TheTeleRestsWhileTheFrontCameraHasItsChannel) {
  const auto front = bench_.Open(kFront, {"yuv:320x240"});
  front->Skip(2);
  EXPECT_THAT(TakeAt(*OpenManual({"yuv:640x480"}), std::vector(2, 6.f)), Each(ResultOf(LeadOf, kWide)));
}

// The graph starts anew while its session goes on.
TEST_F(LogicalCamera, GivesTheTelesChannelUpWhenTheFrontCameraOpensAndTakesItBack) {
  const auto session = OpenManual({"yuv:640x480"});
  bench_.warnings().Tolerate("Wait to add camera");  // whose turn comes between two requests, within half a second
  EXPECT_EQ(LeadOf(TakeSinglyAt(*session, {6, 6}).back()), kTele);
  auto opening = std::async(std::launch::async, [&] { return bench_.Open(kFront, {"yuv:320x240"}); });
  while (opening.wait_for(std::chrono::seconds(0)) != std::future_status::ready) TakeAt(*session, {6});
  auto front = opening.get();
  EXPECT_THAT(TakeAt(*session, std::vector(2, 6.f)), Each(ResultOf(LeadOf, kWide)));
  front.reset();
  EXPECT_EQ(LeadOf(TakeSinglyAt(*session, {6, 6}).back()), kTele);
}

TEST_F(LogicalCamera, SaysWhichOfItsCamerasMayStreamTogether) {
  // Also before it has been opened.
  for (const auto& [other, together] : {std::pair(kTele, true), {kTwin, false}}) {
    const auto streams = bench_.MakeStreams(kLogical, {"yuv:640x480@2", fmt::format("yuv:640x480@{}", other)});
    EXPECT_EQ(bench_.camera(kLogical).device().IsStreamCombinationSupported({.streams = streams}, false), together);
  }
  EXPECT_THAT(bench_.warnings().Take(), ElementsAre(HasSubstr("cam 2 and cam 5 cannot stream simultaneously")));
  const auto session = bench_.camera(kLogical).Open([](auto) {}, [](const auto&) {});
  hal::CameraDeviceSessionHwl& hwl = *session->hwl();
  EXPECT_TRUE(hwl.CanStreamSimultaneously(kWide, kTele));
  EXPECT_FALSE(hwl.CanStreamSimultaneously(kWide, kFront));
  EXPECT_EQ(hwl.GetMaxActiveCameraDevices(), 2);

  uint64_t value = 7;  // of the framework, which this camera neither keeps nor knows
  EXPECT_EQ(hwl.SetSessionData(1, 5), android::OK);
  EXPECT_EQ(hwl.GetSessionData(1, &value), android::OK);
  EXPECT_EQ(value, 7);
}

class LogicalCameraStages : public LogicalCamera, public testing::WithParamInterface<bool> {
 protected:
  LogicalCameraStages()
      : LogicalCamera({fmt::format("vendor.camera.debug.multicam.enable_two_stage_processing={}", GetParam())}) {}
};
INSTANTIATE_TEST_SUITE_P(OneAndTwo, LogicalCameraStages, testing::Bool());

TEST_P(LogicalCameraStages, EveryRequestEndsThroughLeapsFlushesAndReopenings) {
  const auto session = OpenManual({"yuv:640x480"});
  bench_.warnings().Tolerate("");  // the drivers report the frames that are cut off
  std::mt19937 random(GetParam());
  WatchedSession& watched = session->watched();
  for (int round = 0; round < 3; ++round) {
    for (int i = 1 + random() % 6; i > 0; --i) {
      const float zoom = 0.5 * std::exp2(random() % 50 / 10.);
      ASSERT_EQ(watched.Submit([&](hal::CaptureRequest& request) { SetZoom(request, zoom); }), android::OK);
    }
    round % 3 == 2 ? watched.Reopen() : watched.Flush();
  }
  EXPECT_EQ(watched.counts().ended, watched.counts().accepted);
  EXPECT_NEAR(MeasureZoom(TakeAt(*session, {6, 6, 6}).back().image()), 6, 0.3);
}

}  // namespace
}  // namespace host
