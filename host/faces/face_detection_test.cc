#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

constexpr char kPortrait[] = "vendor.camera.sim.scene=portrait";
constexpr char kSimpleMode[] = "android.statistics.faceDetectMode=1";

std::vector<int32_t> FacesOf(const Photo& photo) {
  const auto rectangles = photo.result->Get<int32_t>(ANDROID_STATISTICS_FACE_RECTANGLES);
  return {rectangles.begin(), rectangles.end()};
}

// The one face must be a square on that of the person in the picture, from the brows to the chin, in coordinates of the
// zoomed picture.
void ExpectFaceWhereShown(const Photo& photo, const Camera& camera) {
  const auto array = camera.characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  const double width = array[2];
  const double height = array[3];
  const Image image = photo.image();
  const Area shown = MeasureFace(image);
  ASSERT_GT(shown.width, 0);
  const double shown_height = std::min(height, width * image.height / image.width);
  const double x = (shown.left + shown.width / 2) * width;
  const double y = (height - shown_height) / 2 + (shown.top + shown.height / 2) * shown_height;

  const std::vector<int32_t> face = FacesOf(photo);
  ASSERT_EQ(face.size(), 4u) << "frame " << photo.number;
  EXPECT_NEAR((face[0] + face[2]) / 2., x, 0.02 * width);
  EXPECT_NEAR((face[1] + face[3]) / 2., y, 0.02 * width);
  EXPECT_NEAR(face[2] - face[0], face[3] - face[1], 2);
  EXPECT_NEAR(face[2] - face[0], shown.width * width, 0.03 * width);
}

TEST(FaceDetectionTest, TheFaceIsWhereThePictureShowsIt) {
  LoadedDevice device(kTablet, {kPortrait});
  for (const char* const stream : {"yuv:640x480,preview", "yuv:1280x720,preview"}) {
    for (const char* const zoom : {"1", "1.5"}) {
      SCOPED_TRACE(testing::Message() << stream << " at zoom " << zoom);
      const auto session = device.Open(0, {stream});
      session->SetExposure();
      session->Set({kSimpleMode, std::string("android.control.zoomRatio=") + zoom});
      session->Skip(10);
      for (const Photo& photo : session->TakeSeries(3)) ExpectFaceWhereShown(photo, device.camera(0));
    }
  }
}

TEST(FaceDetectionTest, TheModeDecidesWhatIsTold) {
  constexpr uint32_t kFaceTimestamp = 0x8300003f;
  LoadedDevice device(kTablet, {kPortrait});
  const auto session = device.Open(0, {"yuv:640x480,preview"});
  session->SetExposure();
  session->Skip(10);
  const struct {
    const char* mode;
    size_t rectangles;
    size_t ids;
    size_t timestamps;
  } kCases[] = {{"0", 0, 0, 0}, {"1", 4, 0, 0}, {"2", 4, 1, 0}, {"128", 4, 1, 1}};
  for (const auto& [mode, rectangles, ids, timestamps] : kCases) {
    SCOPED_TRACE(mode);
    session->Set({std::string("android.statistics.faceDetectMode=") + mode});
    const Photo photo = session->Take();
    EXPECT_EQ(FacesOf(photo).size(), rectangles);
    EXPECT_EQ(photo.result->Get<int32_t>(ANDROID_STATISTICS_FACE_IDS).size(), ids);
    EXPECT_EQ(photo.result->Get<int64_t>(kFaceTimestamp).size(), timestamps);
  }
}

TEST(FaceDetectionTest, TheChartHasNoFace) {
  LoadedDevice device;
  const auto session = device.Open(0, {"yuv:640x480,preview"});
  session->Set({kSimpleMode});
  for (const Photo& photo : session->Skip(20)) EXPECT_TRUE(FacesOf(photo).empty()) << photo.number;
}

void ExpectThatBothCamerasFindTheFaceAtOnce(LoadedDevice& device) {
  const std::array sessions = {device.Open(0, {"yuv:640x480,preview"}), device.Open(1, {"yuv:640x480,preview"})};
  for (const auto& session : sessions) {
    session->SetExposure();
    session->Set({kSimpleMode});
    session->Skip(10);
  }
  for (uint32_t camera : {0, 1}) ExpectFaceWhereShown(sessions[camera]->Take(), device.camera(camera));
}

// There is one detector for each camera.
TEST(FaceDetectionTest, EveryOpeningGivesItsDetectorBack) {
  LoadedDevice device(kTablet, {kPortrait});
  device.warnings().Tolerate("");  // a close reports what it cuts off
  for (int opening = 0; opening < platform::Rounds(50); ++opening) {
    const auto session = device.Open(opening % 2, {"yuv:640x480,preview"});
    for (int request = 0; request < opening % 4; ++request) ASSERT_EQ(session->watched().Submit(), android::OK);
  }
  ExpectThatBothCamerasFindTheFaceAtOnce(device);
}

class WayOfDetectionTest : public testing::TestWithParam<std::vector<std::string>> {};

TEST_P(WayOfDetectionTest, BothCamerasFindTheFaceAtOnce) {
  std::vector<std::string> properties = GetParam();
  properties.push_back(kPortrait);
  LoadedDevice device(kTablet, properties);
  ExpectThatBothCamerasFindTheFaceAtOnce(device);
}

INSTANTIATE_TEST_SUITE_P(
    Ways, WayOfDetectionTest,
    testing::Values(std::vector<std::string>{},
                    std::vector<std::string>{"vendor.camera.debug.enable_face_detection_thread_pool=false"},
                    std::vector<std::string>{"vendor.camera.debug.enable_face_detection_thread_pool=false",
                                             "vendor.camera.debug.enable_face_detection_worker_thread=false"}));

}  // namespace
}  // namespace host
