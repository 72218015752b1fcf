// The tablet's rear camera replaced by the camera of another device, which may fail in every way.

#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>
#include <thread>

#include "host/image_file.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/binder.h"
#include "platform/android/services/remote_camera/remote_camera.h"
#include "platform/android/services/remote_camera/remote_picture.h"

namespace host {
namespace {

using platform::RemoteCamera;
using platform::RemoteFault;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kInPlaceOfTheLocalCamera[] = "com.vorivu.rezaz.GlimwickCameraId=7";
constexpr uint32_t kSettingsThatTheRemoteMaySee[] = {ANDROID_SCALER_CROP_REGION,
                                                     ANDROID_CONTROL_MODE,
                                                     ANDROID_CONTROL_AF_MODE,
                                                     ANDROID_CONTROL_AF_TRIGGER,
                                                     ANDROID_CONTROL_AE_ANTIBANDING_MODE,
                                                     ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION,
                                                     ANDROID_CONTROL_AE_LOCK,
                                                     ANDROID_CONTROL_AE_MODE,
                                                     ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER,
                                                     ANDROID_CONTROL_AE_REGIONS,
                                                     ANDROID_CONTROL_AE_TARGET_FPS_RANGE,
                                                     ANDROID_CONTROL_AWB_LOCK,
                                                     ANDROID_CONTROL_AWB_MODE,
                                                     ANDROID_CONTROL_CAPTURE_INTENT,
                                                     ANDROID_CONTROL_EFFECT_MODE,
                                                     ANDROID_CONTROL_SCENE_MODE,
                                                     ANDROID_CONTROL_VIDEO_STABILIZATION_MODE,
                                                     ANDROID_CONTROL_ZOOM_RATIO,
                                                     0x830000f3,
                                                     0x830000f4};

struct Color {
  const char* name;
  double red, green, blue;
};
constexpr Color kRed = {"red", 255, 0, 0};
constexpr Color kGreen = {"green", 0, 255, 0};
constexpr Color kBlue = {"blue", 0, 0, 255};
constexpr Color kWhite = {"white", 255, 255, 255};
constexpr Color kBlack = {"black", 0, 0, 0};

std::string ColorIn(const Image& image, const Area& area, double tolerance = 4) {
  const Patch patch = MeasurePatch(image, area);
  for (const Color& color : {kRed, kGreen, kBlue, kWhite, kBlack}) {
    const double distance = std::max(
        {std::abs(patch.red - color.red), std::abs(patch.green - color.green), std::abs(patch.blue - color.blue)});
    if (distance <= tolerance) return color.name;
  }
  return "mixed";
}

// From the top left, row by row.
std::vector<std::string> Quadrants(const Image& image) {
  std::vector<std::string> colors;
  for (const double y : {0.1, 0.7}) {
    for (const double x : {0.1, 0.7}) colors.push_back(ColorIn(image, {x, y, 0.2, 0.2}));
  }
  return colors;
}

int ReadCounter(const Image& image) {
  int number = 0;
  for (int i = 0; i < platform::kCounterBits; ++i) {
    const int x = static_cast<int>((i + 0.5) * image.width / platform::kCounterBits);
    number = number * 2 + (image.Luma(x, image.height / 2) > 128);
  }
  return number;
}

// A remote camera that is there before the library starts.
struct Rig {
  explicit Rig(const std::vector<std::string>& properties = {}) : tablet(kTablet, properties) {
    CHECK(remote->WaitUntilConnected());
  }

  std::unique_ptr<PhotoSession> Open(const std::vector<std::string>& streams, std::vector<std::string> settings = {}) {
    settings.push_back(kInPlaceOfTheLocalCamera);
    return tablet.Open(0, streams, {.settings = settings});
  }

  std::unique_ptr<RemoteCamera> remote = std::make_unique<RemoteCamera>();
  LoadedDevice tablet;
};

TEST(RemoteCamera, DeliversEveryPictureInTurn) {
  for (const std::string partial_results : {"1", "2"}) {
    Rig rig({"persist.vendor.camera.partial_result_count=" + partial_results});
    auto session = rig.Open({"yuv:640x480,preview", "jpeg:640x480"});
    const std::vector<Photo> photos = session->TakeSeries(60);
    EXPECT_EQ(rig.remote->configured_stream().width, 640);
    for (const Photo& photo : photos) {
      EXPECT_EQ(ReadCounter(photo.image(0)), photo.number);
      EXPECT_EQ(ReadCounter(photo.image(1)), photo.number);
      EXPECT_THAT(Quadrants(photo.image(0)), ElementsAre("red", "green", "blue", "white"));
      EXPECT_EQ(photo.Get<uint8_t>(ANDROID_INFO_REMOTE_CAMERA), 1);
      EXPECT_EQ(photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE), ANDROID_CONTROL_AE_STATE_CONVERGED);
      EXPECT_EQ(photo.Get<int64_t>(ANDROID_SENSOR_TIMESTAMP), photo.shutter_ns);
    }
    const platform::MetadataPtr settings = rig.remote->last_settings();
    camera_metadata_ro_entry_t entry;
    for (size_t i = 0; get_camera_metadata_ro_entry(settings.get(), i, &entry) == 0; ++i) {
      EXPECT_THAT(kSettingsThatTheRemoteMaySee, testing::Contains(entry.tag));
    }
    session.reset();
    EXPECT_EQ(rig.remote->num_sessions(), 0);
    EXPECT_EQ(rig.remote->num_pending_requests(), 0);
  }
}

// As the graphs of local cameras do on their own.
TEST(RemoteCamera, ARequestMayTakeItsZoomFromTheNext) {
  Rig rig({"vendor.camera.debug.enable_request_override=true"});
  for (const char* const streams : {"yuv:640x480", "raw10"}) {  // the second is black
    EXPECT_EQ(rig.Open({streams})->TakeSeries(5).size(), 5u) << streams;
  }
}

TEST(RemoteCamera, ServesASessionThatAsksForNoFrameRate) {
  Rig rig;
  EXPECT_EQ(ReadCounter(rig.Open({"yuv:640x480"}, {"android.control.aeTargetFpsRange=0,0"})->Take().image()), 0);
}

TEST(RemoteCamera, NeedsNothingOfTheLocalCameras) {
  for (const std::string property : {"enable_face_detection=false", "enable_fe_yuv_framework_output=true"}) {
    SCOPED_TRACE(property);
    Rig rig({"vendor.camera.debug." + property});
    for (const Photo& photo : rig.Open({"yuv:640x480,preview", "yuv:640x480"})->TakeSeries(3)) {
      for (const size_t stream : {0, 1}) EXPECT_EQ(ReadCounter(photo.image(stream)), photo.number);
    }
  }
}

TEST(RemoteCamera, ShowsTheCropInThePixelsOfTheSessionsCamera) {
  Rig rig;
  const auto array = rig.tablet.camera(0).characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  const int width = array[2], height = array[3];
  const auto session = rig.Open({"yuv:640x480"});
  const auto crop = [&](int x, int y, int w, int h) {
    session->Set({"android.scaler.cropRegion=" + std::to_string(x) + "," + std::to_string(y) + "," + std::to_string(w) +
                  "," + std::to_string(h)});
    const Photo photo = session->Take();
    EXPECT_THAT(photo.result->Get<int32_t>(ANDROID_SCALER_CROP_REGION)[0], x);
    return photo.image();
  };
  EXPECT_THAT(Quadrants(crop(width / 2, 0, width / 4, height / 4)), Each("green"));
  EXPECT_THAT(Quadrants(crop(0, height * 3 / 4, width / 4, height / 4)), Each("blue"));

  crop(0, 0, width, height);
  session->Set({"android.control.zoomRatio=2"});
  const Photo photo = session->Take();
  EXPECT_THAT(photo.result->Get<int32_t>(ANDROID_SCALER_CROP_REGION), ElementsAre(0, 0, width, height));
  EXPECT_EQ(photo.Get<float>(ANDROID_CONTROL_ZOOM_RATIO), 2);
  const Image zoomed = photo.image();
  EXPECT_THAT(Quadrants(zoomed), ElementsAre("red", "green", "blue", "white"));
  int band = 0;  // a fifteenth of the height without zoom
  for (int y = 0; y < zoomed.height; ++y) band += zoomed.Luma(zoomed.width / 4, y) < 20;
  EXPECT_NEAR(band, zoomed.height * 2 / 15, 0.01 * zoomed.width);
}

TEST(RemoteCamera, PicturesAreMirroredAndTurnedOnRequest) {
  Rig rig;
  EXPECT_THAT(Quadrants(rig.Open({"yuv:640x480"}, {"com.vorivu.rezaz.ProxyMirrorMode=2"})->Take().image()),
              ElementsAre("green", "red", "white", "blue"));

  // A camera that cannot turn its pictures says by how much they are turned.
  rig.remote->Describe({.rotate_and_crop_modes = {ANDROID_SCALER_ROTATE_AND_CROP_NONE}});
  const auto upright = rig.Open({"yuv:640x480"})->Take().image();
  rig.remote->SetContentRotation(180);
  const auto turned = rig.Open({"yuv:640x480"})->Take().image();
  EXPECT_NE(ColorIn(upright, {0.4, 0.2, 0.05, 0.1}), ColorIn(turned, {0.4, 0.2, 0.05, 0.1}));
  EXPECT_EQ(ColorIn(upright, {0.4, 0.2, 0.05, 0.1}), ColorIn(turned, {0.55, 0.7, 0.05, 0.1}));
}

TEST(RemoteCamera, TheWarpEngineTurnsPicturesLikeTheProcessor) {
  std::vector<std::vector<std::string>> colors;
  for (const std::string in_hardware : {"false", "true"}) {
    Rig rig({"vendor.camera.debug.glimwick_hw_rotation=" + in_hardware});
    rig.remote->Describe({.rotate_and_crop_modes = {ANDROID_SCALER_ROTATE_AND_CROP_NONE}});
    std::vector<std::string>& turned = colors.emplace_back();
    for (const int degrees : {0, 90, 180, 270}) {
      rig.remote->SetContentRotation(degrees);
      const Image image = rig.Open({"yuv:640x480"})->Take().image();
      for (const double y : {0.1, 0.8}) {
        for (const double x : {0.35, 0.6}) turned.push_back(ColorIn(image, {x, y, 0.05, 0.05}, /*tolerance=*/10));
      }
    }
  }
  EXPECT_THAT(colors[0], testing::Not(testing::Contains("mixed")));
  EXPECT_EQ(colors[0], colors[1]);
}

// Whichever camera of this device it stands for. Their sensors lie on the side, so that left and right of what is shown
// are top and bottom of the picture.
TEST(RemoteCamera, ATurnedPictureIsMirroredFromLeftToRight) {
  Rig rig;
  rig.remote->Describe({.rotate_and_crop_modes = {ANDROID_SCALER_ROTATE_AND_CROP_NONE}});
  for (const uint32_t camera : {0, 1}) {
    for (const int degrees : {90, 270}) {
      SCOPED_TRACE(testing::Message() << "camera " << camera << ", turned by " << degrees);
      rig.remote->SetContentRotation(degrees);
      const auto colors = [&](const std::string& mirror_mode) {
        const auto session = rig.tablet.Open(
            camera, {"yuv:640x480"},
            {.settings = {kInPlaceOfTheLocalCamera, "com.vorivu.rezaz.ProxyMirrorMode=" + mirror_mode}});
        const Image image = session->Take().image();
        // Away from the bars beside a picture that stands upright.
        std::vector<std::string> colors;
        for (const double y : {0.1, 0.8}) {
          for (const double x : {0.35, 0.6}) colors.push_back(ColorIn(image, {x, y, 0.05, 0.05}));
        }
        return colors;
      };
      const std::vector<std::string> plain = colors("1"), mirrored = colors("2");
      EXPECT_THAT(plain, testing::UnorderedElementsAre("red", "green", "blue", "white"));
      EXPECT_THAT(mirrored, ElementsAre(plain[2], plain[3], plain[0], plain[1]));
    }
  }
}

TEST(RemoteCamera, AFaceIsReportedInThePixelsOfTheSessionsCamera) {
  Rig rig;
  rig.remote->ShowFace(true);
  const auto session = rig.Open({"yuv:640x480"}, {"android.statistics.faceDetectMode=1"});
  const auto array = rig.tablet.camera(0).characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  const auto has_face = [](const Photo& photo) {
    return !photo.result->Get<int32_t>(ANDROID_STATISTICS_FACE_RECTANGLES).empty();
  };
  const int width = array[2], height = array[3];
  for (const Area& shown : {Area(), Area{0.2, 0.15, 0.7, 0.7}}) {
    std::string crop = "android.scaler.cropRegion=";
    for (const double value : {shown.left * width, shown.top * height, shown.width * width, shown.height * height}) {
      crop += std::to_string(std::lround(value)) + ",";
    }
    crop.pop_back();
    session->Set({crop});
    session->Skip(10);  // the face of the pictures before is kept for a while
    ASSERT_TRUE(session->SkipUntil(has_face));
    const Photo photo = session->Take();
    const auto face = photo.result->Get<int32_t>(ANDROID_STATISTICS_FACE_RECTANGLES);
    ASSERT_GE(face.size(), 4u);
    EXPECT_NEAR((face[0] + face[2]) / 2, width * 0.5, width * 0.05) << crop;
    EXPECT_NEAR((face[1] + face[3]) / 2, height * 0.45, height * 0.1) << crop;
  }
}

TEST(RemoteCamera, WhatItCannotServeIsBlackAndItLearnsWhy) {
  Rig rig;
  const auto expect_black = [&](const std::vector<std::string>& streams, int reason) {
    const auto session = rig.Open(streams);
    for (const Photo& photo : session->TakeSeries(3)) {
      for (size_t i = 0; i < streams.size(); ++i) {
        const Image image = photo.image(i);
        EXPECT_LT(MeasurePatch(image).luma, 0.1 * image.maximum) << streams[i];
      }
    }
    EXPECT_THAT(rig.remote->TakeFailureReasons(), ElementsAre(reason));
  };
  expect_black({"raw10", "yuv:640x480", "jpeg:640x480"}, 1);
  rig.remote->Describe({.yuv_sizes = {{0, 0}, {-1, 480}, {100'000, 100'000}}});
  expect_black({"yuv:640x480"}, 2);
}

// Nor does it keep the session from its black pictures.
TEST(RemoteCamera, OneThatDoesNotSayWhatItIsIsBlack) {
  Rig rig;
  rig.tablet.warnings().Tolerate("");  // of the remote camera
  rig.remote->HangIn("getCameraCharacteristics");
  for (const Photo& photo : rig.Open({"yuv:640x480"})->TakeSeries(3)) {
    EXPECT_LT(MeasurePatch(photo.image()).luma, 0.1 * photo.image().maximum);
  }
  rig.remote->HangIn("");
}

TEST(RemoteCamera, AStreamThatItCannotFillCostsNoOther) {
  Rig rig;
  std::map<int32_t, std::vector<bool>> delivered;
  const auto note = [&](const hal::CaptureResult& result, auto) {
    for (const hal::StreamBuffer& buffer : result.output_buffers) {
      delivered[buffer.stream_id].push_back(buffer.status == hal::BufferStatus::kOk);
    }
  };
  auto streams = rig.tablet.MakeStreams(0, {"yuv:640x480,preview", "jpeg:640x480"});
  streams[1].data_space = android::ui::Dataspace::UNKNOWN;  // no photo, but records of what the local camera sees
  WatchedSession session(
      rig.tablet.camera(0), streams,
      {.settings = {kInPlaceOfTheLocalCamera, "com.vorivu.rezaz.FirstPartyCamera=1"}, .on_result = note});
  for (int i = 0; i < 3; ++i) EXPECT_EQ(session.Submit(), android::OK);
  session.WaitUntilAllEnded();
  EXPECT_THAT(delivered, testing::UnorderedElementsAre(testing::Pair(testing::_, ElementsAre(true, true, true)),
                                                       testing::Pair(testing::_, ElementsAre(false, false, false))));
  session.Close();
  rig.tablet.warnings().Take();  // of the lost frames
}

constexpr android::ui::Dataspace kBt2020Hlg{0x12060000};  // of limited range

TEST(RemoteCamera, AStreamOfHighDynamicRangeGetsHlgPictures) {
  Rig rig;
  for (const bool is_served : {true, false}) {
    auto streams = rig.tablet.MakeStreams(0, {"yuv:640x480,preview", "raw10"});
    if (is_served) streams.pop_back();
    streams[0].format = android::ui::PixelFormat::IMPLEMENTATION_DEFINED;
    streams[0].dynamic_profile = 2;
    std::string file;
    const auto keep = [&](const hal::CaptureResult& result, std::span<const hal::HalStream> hal_streams) {
      if (result.output_buffers.empty() || result.output_buffers[0].stream_id != streams[0].id) return;
      EXPECT_EQ(hal_streams[0].override_data_space, kBt2020Hlg);
      hal::Stream stream = streams[0];
      stream.format = hal_streams[0].override_format;
      file = EncodeImageFile(stream, hal_streams[0], result.output_buffers[0].buffer, 0);
    };
    WatchedSession session(rig.tablet.camera(0), streams, {.settings = {kInPlaceOfTheLocalCamera}, .on_result = keep});
    EXPECT_EQ(session.Submit(), android::OK);
    session.WaitUntilAllEnded();
    const Image image = DecodeImage(file);
    EXPECT_EQ(image.maximum, 1023);
    EXPECT_NEAR(MeasurePatch(image, {0.7, 0.7, 0.2, 0.2}).luma, is_served ? 1023 : 0, 20);
    EXPECT_LT(MeasurePatch(image, {0.1, 0.49, 0.2, 0.02}).luma, 10);
  }
}

TEST(RemoteCamera, AFaultCostsAtMostItsOwnFrame) {
  // As many seconds as the factor are enough for a frame also on a busy machine.
  Rig rig({"vendor.camera.sim.timeout_scale=3"});
  for (const auto& [fault, lost] : std::initializer_list<std::pair<RemoteFault, bool>>{
           {RemoteFault::kError, true},
           {RemoteFault::kSilence, true},
           {RemoteFault::kLateAnswer, true},
           {RemoteFault::kSecondAnswer, false},
           {RemoteFault::kTwoBuffers, true},
           {RemoteFault::kSpoiltMetadata, true},
           {RemoteFault::kUnknownFrame, false},
       }) {
    SCOPED_TRACE(static_cast<int>(fault));
    const auto session = rig.Open({"yuv:640x480"});
    session->Take();
    rig.remote->AddFault(1, fault);
    EXPECT_EQ(session->watched().Submit(), android::OK);
    session->watched().WaitUntilAllEnded();
    EXPECT_EQ(session->watched().counts().good, lost ? 1 : 2);
    EXPECT_EQ(ReadCounter(session->Take().image()), 2);
  }
  EXPECT_FALSE(rig.tablet.warnings().Take().empty());
}

TEST(RemoteCamera, ASessionThatCannotBeOpenedIsRefused) {
  Rig rig;
  const auto streams = rig.tablet.MakeStreams(0, {"yuv:640x480"});
  const auto session = rig.Open({"yuv:640x480"});
  for (const auto set_fault : {&RemoteCamera::SetOpenFails, &RemoteCamera::SetConfigureFails}) {
    (*rig.remote.*set_fault)(true);
    EXPECT_NE(session->watched().Configure(streams), android::OK);
    EXPECT_FALSE(rig.tablet.warnings().Take().empty());
    (*rig.remote.*set_fault)(false);
    EXPECT_EQ(session->watched().Configure(streams), android::OK);
    session->Take();
  }
}

TEST(RemoteCamera, OneThatDoesNotOpenCostsAGraphThatStartsInTheBackgroundItsFrames) {
  Rig rig({"vendor.camera.force_nodes_async_start=true"});
  rig.remote->SetOpenFails(true);
  WatchedSession session(rig.tablet.camera(0), rig.tablet.MakeStreams(0, {"yuv:640x480"}),
                         {.settings = {kInPlaceOfTheLocalCamera}});
  for (int i = 0; i < 3; ++i) EXPECT_EQ(session.Submit(), android::OK);
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good, 0);
  session.Close();
  EXPECT_FALSE(rig.tablet.warnings().Take().empty());
}

// Whatever it hangs in, the front camera opens, streams and closes beside it, and it can be used again afterwards.
TEST(RemoteCamera, OneThatHangsCostsNoOtherCameraAnything) {
  for (const char* const call : {"getCameraCharacteristics", "open", "processCaptureRequest", "close"}) {
    SCOPED_TRACE(call);
    Rig rig;
    rig.tablet.warnings().Tolerate("");  // of the remote camera; the other one's frames are looked at
    rig.remote->HangIn(call);
    std::thread user([&] {
      WatchedSession session(rig.tablet.camera(0), rig.tablet.MakeStreams(0, {"yuv:640x480"}),
                             {.settings = {kInPlaceOfTheLocalCamera}, .may_be_refused = true});
      for (int i = 0; i < 5; ++i) session.Submit();
      session.Flush();
    });
    for (int i = 0; i < 2; ++i) rig.tablet.Open(1, {"yuv:640x480,preview"})->TakeSeries(10);
    user.join();
    rig.remote->HangIn("");
  }
}

ptrdiff_t CountIn(const char* directory) { return std::distance(std::filesystem::directory_iterator(directory), {}); }

// Each time the next one is there already when the last one dies.
TEST(RemoteCamera, DiesInMidStreamAndComesBack) {
  Rig rig;
  const auto streams = rig.tablet.MakeStreams(0, {"yuv:640x480"});
  const auto session = rig.Open({"yuv:640x480"});
  ptrdiff_t descriptors = 0, threads = 0;
  for (int round = 0; round < 50; ++round) {
    session->Take();
    if (round == 1) {
      descriptors = CountIn("/proc/self/fd");
      threads = CountIn("/proc/self/task");
    }
    for (int i = 0; i < 3; ++i) EXPECT_EQ(session->watched().Submit(), android::OK);
    auto next = std::make_unique<RemoteCamera>();
    rig.remote->Die();
    EXPECT_EQ(session->watched().Submit(), android::OK);
    session->watched().Flush();
    ASSERT_TRUE(next->WaitUntilConnected());
    EXPECT_EQ(rig.remote->num_sessions() + rig.remote->num_pending_requests(), 0);
    rig.remote = std::move(next);
    ASSERT_EQ(session->watched().Configure(streams), android::OK);
    rig.tablet.warnings().Take();  // of the frames that were lost
  }
  session->Take();
  EXPECT_LE(CountIn("/proc/self/fd"), descriptors + 2);
  EXPECT_LE(CountIn("/proc/self/task"), threads + 2);
  session->watched().Close();
  EXPECT_EQ(rig.remote->num_sessions() + rig.remote->num_pending_requests(), 0);
}

// Not only when the time for a picture has run out, which is long on a simulated device.
TEST(RemoteCamera, AFrameEndsWithTheCameraThatHasIt) {
  Rig rig;
  const auto session = rig.Open({"yuv:640x480"});
  session->Take();
  rig.remote->AddFault(1, RemoteFault::kLateAnswer);
  EXPECT_EQ(session->watched().Submit(), android::OK);
  while (rig.remote->num_pending_requests() == 0) std::this_thread::yield();
  rig.remote->Die();
  EXPECT_TRUE(session->watched().AllEndWithin(std::chrono::seconds(20)));
  session->watched().Close();
  rig.tablet.warnings().Take();
}

TEST(RemoteCamera, WhileItIsAwayTheLocalCameraServes) {
  Rig rig;
  rig.remote->SetPlugged(false);
  platform::DrainBinderThread();
  EXPECT_EQ(rig.Open({"yuv:640x480"})->Take().Get<uint8_t>(ANDROID_INFO_REMOTE_CAMERA), 0);
  EXPECT_THAT(rig.tablet.warnings().Take(), testing::Contains(HasSubstr("Proxy camera ID 7 is not valid")));
  rig.remote->SetPlugged(true);
  platform::DrainBinderThread();
  EXPECT_EQ(rig.Open({"yuv:640x480"})->Take().Get<uint8_t>(ANDROID_INFO_REMOTE_CAMERA), 1);
}

}  // namespace
}  // namespace host
