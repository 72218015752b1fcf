#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/chart.h"

namespace host {
namespace {

const std::string kDebug = "vendor.camera.debug.";
constexpr char kPortrait[] = "vendor.camera.sim.scene=portrait";
constexpr char kMargin[] = "vendor.camera.sim.preview_margin=0.0625";

constexpr uint32_t kMesh = 0x8300002c;
constexpr char kWantMesh[] = "0x83000029=1";

std::vector<float> MeshOf(const Photo& photo) {
  const auto mesh = photo.result->Get<float>(kMesh);
  return {mesh.begin(), mesh.end()};
}

// The mean box of the face over some frames.
Area TakeFace(const std::vector<std::string>& properties) {
  constexpr int kFrames = 8;
  LoadedDevice device(kTablet, properties);
  const auto session = device.Open(0, {"yuv:1280x960,preview"});
  session->SetExposure();
  session->Skip(20);  // until the face is found and fully rectified
  Area mean = {0, 0, 0, 0};
  for (const Photo& photo : session->TakeSeries(kFrames)) {
    const Area face = MeasureFace(photo.image());
    mean.width += face.width / kFrames;
    mean.height += face.height / kFrames;
  }
  return mean;
}

// The person at the right, with a face a fifth of the picture wide.
std::string DrawFaceAtTheSide() {
  constexpr int kWidth = 1280, kHeight = 960;
  constexpr double kLeft = 0.75, kTop = 0.32;
  constexpr imaging_driver::ChartPatch kFace = imaging_driver::kPersonFace;
  constexpr double kScale = 0.2 / kFace.width;
  const imaging_driver::Picture person = imaging_driver::DrawPerson();
  std::string picture = fmt::format("P6 {} {} 255\n", kWidth, kHeight);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      const int column = std::floor(person.width * (kFace.left + ((x + 0.5) / kWidth - kLeft) / kScale));
      const int row = std::floor(person.height * (kFace.top + ((y + 0.5) / kHeight - kTop) / kScale));
      imaging_driver::Rgb color = {};
      if (column >= 0 && column < person.width && row >= 0 && row < person.height)
        color = person.pixels[row * person.width + column];
      if (color == imaging_driver::Rgb()) color.fill(0.18f);  // the wall
      for (const float value : color) picture += static_cast<char>(std::lround(255 * std::pow(value, 1 / 2.2)));
    }
  }
  const std::string path = testing::TempDir() + "face_at_the_side.ppm";
  CHECK(android::base::WriteStringToFile(picture, path));
  return "vendor.camera.sim.scene=" + path;
}

TEST(RectificationTest, AFaceAtTheSideIsNarrowerAndAsHighAsBefore) {
  const std::string scene = DrawFaceAtTheSide();
  const Area drawn = TakeFace({scene, kDebug + "rectiface_controller.mode=0"});
  EXPECT_NEAR(drawn.width, 0.2, 0.01);
  const Area rectified = TakeFace({scene});
  EXPECT_GT(rectified.width, 0.87 * drawn.width);
  EXPECT_LT(rectified.width, 0.93 * drawn.width);
  EXPECT_NEAR(rectified.height, drawn.height, 0.02 * drawn.height);
  const Area bypassed = TakeFace({scene, kDebug + "bypass_rectiface=true"});
  EXPECT_NEAR(bypassed.width, drawn.width, 0.01 * drawn.width);
}

TEST(RectificationTest, AFaceInTheMiddleStaysAsWideAsItIs) {
  const Area drawn = TakeFace({kPortrait, kDebug + "rectiface_controller.mode=0"});
  EXPECT_NEAR(TakeFace({kPortrait}).width, drawn.width, 0.005);
}

TEST(RectificationTest, WithoutAFaceTheMeshMovesNothing) {
  LoadedDevice device;
  const auto session = device.Open(0, {"yuv:640x480,preview"});
  session->Set({kWantMesh});
  for (const Photo& photo : session->TakeSeries(20)) {
    const std::vector<float> mesh = MeshOf(photo);
    ASSERT_EQ(mesh.size(), 2u * 33 * 33) << photo.number;
    EXPECT_THAT(mesh, testing::Each(testing::FloatNear(0, 0.01f))) << photo.number;
  }
}

// Where the chart's white patch begins, in fractions of the whole view's width.
double FindWhiteEdge(const Image& image, double zoom) {
  constexpr double kInside = 0.15;  // these three in the whole view
  constexpr double kTop = 0.74, kBottom = 0.8;
  const auto to_picture = [&](double whole, int size) { return (0.5 + (whole - 0.5) * zoom) * size; };
  const auto mean_luma = [&](int x) {
    double sum = 0;
    int rows = 0;
    for (int y = to_picture(kTop, image.height); y < to_picture(kBottom, image.height); ++y, ++rows) {
      sum += image.Luma(x, y);
    }
    return sum / rows;
  };
  int x = to_picture(kInside, image.width);
  const double edge = 0.8 * mean_luma(x);
  double inside = mean_luma(x), outside = inside;
  while (outside > edge && x > 0) {
    inside = outside;
    outside = mean_luma(--x);
  }
  const double column = x + 0.5 + (edge - outside) / std::max(inside - outside, 1e-9);
  return 0.5 + (column / image.width - 0.5) / zoom;
}

// Of a shaking phone: where that edge is, and how much it wanders.
struct Edge {
  double mean = 0;
  double deviation = 0;
};
Edge MeasureEdge(const std::string& stabilisation_mode, double zoom) {
  constexpr int kFrames = 60;
  constexpr int kStart = 5;  // until the first samples are there
  LoadedDevice device(kTablet, {kMargin, "vendor.camera.sim.shake=20"});
  const auto session = device.Open(0, {"yuv:640x480,preview"});
  session->SetExposure();
  session->Set({"android.control.videoStabilizationMode=" + stabilisation_mode});
  const std::vector<Photo> photos = session->TakeSeries(kStart + kFrames);
  double sum = 0, squares = 0;
  for (const Photo& photo : std::span(photos).subspan(kStart)) {
    const double edge = FindWhiteEdge(photo.image(), zoom);
    sum += edge / kFrames;
    squares += edge * edge / kFrames;
  }
  return {sum, std::sqrt(std::max(squares - sum * sum, 0.0))};
}

TEST(RectificationTest, AStabilisedPreviewStandsStillAndAnotherShowsTheWholeView) {
  const Edge steady = MeasureEdge("1", 1 / 0.875);
  const Edge shaking = MeasureEdge("0", 1);
  EXPECT_GT(shaking.deviation, 0.005);
  EXPECT_LT(steady.deviation, shaking.deviation / 4);
  EXPECT_NEAR(shaking.mean, 0.09, 0.01);
  EXPECT_NEAR(steady.mean, 0.09, 0.02);
}

// The sensor is not quite 4:3. A scaler crops the picture to that in steps of four pixels, which are a quarter of a per
// cent here.
TEST(RectificationTest, OnlyAStabilisedPreviewIsEnlarged) {
  LoadedDevice device(kTablet, {kMargin, "vendor.camera.sim.scene=spiral"});
  for (const char* stream : {"yuv:1280x720,preview", "yuv:1280x960,preview"}) {
    const auto session = device.Open(0, {stream});
    session->SetExposure();
    for (const auto& [mode, zoom] : {std::pair("0", 1.), std::pair("1", 1 / 0.875)}) {
      session->Set({std::string("android.control.videoStabilizationMode=") + mode});
      session->Skip(5);
      EXPECT_NEAR(MeasureZoom(session->Take().image()) / zoom, 1, 0.004) << stream << ", mode " << mode;
    }
  }
}

TEST(RectificationTest, AFailureOfTheLibraryCostsOneFrame) {
  LoadedDevice device(kTablet, {"vendor.camera.sim.library_fault_frame=5"});
  const auto session = device.Open(0, {"yuv:640x480,preview"});
  for (int i = 0; i < 12; ++i) ASSERT_EQ(session->watched().Submit(), android::OK);
  session->watched().WaitUntilAllEnded();
  EXPECT_EQ(session->watched().counts().good, 11);
  EXPECT_THAT(device.warnings().Take(), testing::Not(testing::IsEmpty()));
}

}  // namespace
}  // namespace host
