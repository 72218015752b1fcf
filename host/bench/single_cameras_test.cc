// The bench's cameras that open alone photograph the scene.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <Eigen/Core>
#include <chrono>
#include <future>
#include <thread>

#include "host/test_support/camera_host_fixture.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "platform/android/utils.h"
#include "platform/imaging_driver/chart.h"

namespace host {
namespace {

class SingleCamera : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(FrontAndWide, SingleCamera, testing::Values(1, 2));

// The wide's black levels differ by colour, so a black patch is neutral only if its own are subtracted.
TEST_P(SingleCamera, TakesTheChartInItsColours) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.texture=0"});
  const auto session = bench.Open(GetParam(), {"yuv:640x480", "jpeg:1280x960"});
  ASSERT_TRUE(session->Settle());
  const Photo photo = session->Take();
  for (const int stream : {0, 1}) {
    const Image image = photo.image(stream);
    double brighter = 256;
    for (int index = kWhitePatch; index <= kBlackPatch; ++index) {
      SCOPED_TRACE(fmt::format("stream {}, patch {}", stream, index));
      const Patch grey = MeasurePatch(image, ChartPatchArea(index));
      EXPECT_LT(grey.luma, std::exchange(brighter, grey.luma));
      EXPECT_NEAR(grey.red, grey.green, 10);
      EXPECT_NEAR(grey.blue, grey.green, 10);
    }
    EXPECT_NEAR(MeasurePatch(image, ChartPatchArea(kMidGreyPatch)).luma, 118, 25);
    const Patch red = MeasurePatch(image, ChartPatchArea(kRedPatch));
    EXPECT_GT(red.red, 2 * std::max(red.green, red.blue));
    for (const double left : {0., 0.005, 0.01, 0.015, 0.02}) {  // the fine lines at the edge, which are grey too
      const Patch line = MeasurePatch(image, {left, 0.3, 0.005, 0.4});
      EXPECT_NEAR(line.red, line.blue, 40) << "stream " << stream << ", from " << left;
    }
  }
}

TEST_P(SingleCamera, ItsRawPicturesHaveTheBlackLevelsThatItPublishes) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.lux=0"});
  const auto session = bench.Open(GetParam(), {"raw10:1280x960"});
  session->SetExposure();
  const Patch dark = MeasurePatch(session->Take().image());
  const auto levels = bench.camera(GetParam()).characteristics().Get<int32_t>(ANDROID_SENSOR_BLACK_LEVEL_PATTERN);
  ASSERT_EQ(levels.size(), 4);
  EXPECT_NEAR(dark.blue, levels[0], 0.6);
  EXPECT_NEAR(dark.green, (levels[1] + levels[2]) / 2., 0.6);
  EXPECT_NEAR(dark.red, levels[3], 0.6);
}

// As a raw converter does it: what is white says how to balance, the forward matrix leads to XYZ with a white of D50.
TEST_P(SingleCamera, ItsRawPicturesGetTheirColoursFromThePublishedMatrices) {
  using Vector = Eigen::Vector3d;
  using Matrix = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
  LoadedDevice bench(kBench, {"vendor.camera.sim.texture=0", "vendor.camera.sim.color_temperature=6504"});
  const auto session = bench.Open(GetParam(), {"raw10:1280x960"});
  session->SetExposure();
  const Image image = session->Take().image();
  const hal::HalCameraMetadata& camera = bench.camera(GetParam()).characteristics();
  const auto read_matrix = [&](uint32_t tag) {
    const auto values = camera.Get<camera_metadata_rational_t>(tag);
    CHECK_EQ(values.size(), 9u);
    Matrix matrix;
    for (int i = 0; i < 9; ++i) matrix(i / 3, i % 3) = static_cast<double>(values[i].numerator) / values[i].denominator;
    return matrix;
  };
  const auto levels = camera.Get<int32_t>(ANDROID_SENSOR_BLACK_LEVEL_PATTERN);
  ASSERT_EQ(levels.size(), 4);
  const auto measure = [&](int index) {
    const Patch patch = MeasurePatch(image, ChartPatchArea(index));
    return Vector(patch.red - levels[3], patch.green - (levels[1] + levels[2]) / 2., patch.blue - levels[0]);
  };

  const Vector grey = measure(kMidGreyPatch);
  const Vector neutral = read_matrix(ANDROID_SENSOR_COLOR_TRANSFORM2) * Vector(0.950456, 1, 1.089058);
  EXPECT_NEAR(grey[0] / grey[1], neutral[0] / neutral[1], 0.03);
  EXPECT_NEAR(grey[2] / grey[1], neutral[2] / neutral[1], 0.03);

  const Matrix xyz_to_srgb{{3.1339, -1.6169, -0.4906}, {-0.9788, 1.9161, 0.0335}, {0.0719, -0.2290, 1.4052}};
  const Matrix to_srgb = xyz_to_srgb * read_matrix(ANDROID_SENSOR_FORWARD_MATRIX2);
  for (const int index : {kBluePatch, kGreenPatch, kRedPatch}) {
    Vector color = to_srgb * measure(index).cwiseQuotient(grey);
    const imaging_driver::Rgb expected = imaging_driver::GetChartPatch(index).reflectance;
    color *= std::ranges::max(expected) / color.maxCoeff();  // the lens passes less light to the edge
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(color[i], expected[i], 0.02) << "patch " << index << ", colour " << i;
  }
}

// Each request comes while the one before it waits for the sensor.
TEST_P(SingleCamera, AZoomTakesEffectAFrameEarlierWhenItsRequestAsksForThat) {
  constexpr int kFirstZoomed = 12;
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral"});
  const auto session = bench.Open(GetParam(), {"yuv:640x480"});
  session->SetExposure();
  session->Set({"android.control.settingsOverride=1"});
  const std::vector<Photo> photos = session->TakeSeries(kFirstZoomed + 2, [](int index, hal::CaptureRequest& request) {
    request.settings->Set<float>(ANDROID_CONTROL_ZOOM_RATIO, index < kFirstZoomed ? 1 : 2);
  });
  for (const int i : {kFirstZoomed - 2, kFirstZoomed - 1, kFirstZoomed}) {
    EXPECT_NEAR(MeasureZoom(photos[i].image()), i < kFirstZoomed - 1 ? 1 : 2, 0.05) << "frame " << i;
  }
  EXPECT_EQ(photos[kFirstZoomed - 1].Get<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER), kFirstZoomed);
}

// The checker that shows the focus saturates a part at a time. At each the level leaps, so that the scene wants less
// light, and then more again.
TEST(Compensation, ABrightenedWallKeepsItsBrightness) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=grey"});
  const auto session = bench.Open(2, {"yuv:640x480"});
  session->Set({"android.control.aeExposureCompensation=12"});
  session->Skip(90);  // the light changed while the camera focused, so it looks again a second later
  std::vector<double> exposures;
  for (const Photo& photo : session->Skip(15)) {
    EXPECT_EQ(photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE), ANDROID_CONTROL_AE_STATE_CONVERGED);
    exposures.push_back(photo.Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME) *
                        photo.Get<int32_t>(ANDROID_SENSOR_SENSITIVITY));
  }
  const auto [shortest, longest] = std::ranges::minmax(exposures);
  EXPECT_LT(longest / shortest, 1.02);
}

TEST(ComputerVision, ASingleStreamZooms) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral"});
  const auto session = bench.Open(1, {"yuv:640x480"}, {.settings = {"com.vorivu.rezaz.SimpleComputerVision=1"}});
  session->SetExposure();
  session->Set({"android.control.zoomRatio=3"});
  EXPECT_NEAR(MeasureZoom(session->Take().image()), 3, 0.1);
}

// Cropped to that shape, the binned image would be too small for the statistics.
TEST(BinnedShape, APreviewOfAnotherShapeIsServedAlsoWhenTheImagePipeMayNotKeepThatOfTheSensor) {
  LoadedDevice bench(kBench, {"vendor.camera.allow_sensor_binning_aspect_ratio_to_override_itp_output=false",
                              "vendor.camera.sim.scene=spiral"});
  const auto session = bench.Open(1, {"yuv:720x480,preview"});
  session->SetExposure();
  EXPECT_NEAR(MeasureZoom(session->Take().image()), 1, 0.05);
}

// Both are cut from one picture, which has the shape of the first.
TEST(CropRegion, EachStreamShowsAsMuchOfAWideRegionAsItsShapeAllows) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=spiral"});
  const auto session = bench.Open(2, {"yuv:640x480,preview", "yuv:1920x1080,preview"});
  session->SetExposure();
  session->Set({"android.scaler.cropRegion=213,360,2133,1200"});  // of 2560x1920
  const Photo photo = session->Take();
  EXPECT_NEAR(MeasureZoom(photo.image(0)), 1.6, 0.02);
  EXPECT_NEAR(MeasureZoom(photo.image(1)), 1.2, 0.02);
}

// The framework closes the first before it opens the second, since both list each other as conflicting.
TEST(SharedSensor, WhoComesSecondAllTheSameIsRefusedAndTheFirstStreamsOn) {
  LoadedDevice bench(kBench);
  bench.warnings().Tolerate("shares its sensors, is open already");
  bench.warnings().Tolerate("Opening camera");
  bench.warnings().Tolerate("Errors of camera");
  for (const uint32_t first : {0, 2}) {
    const uint32_t second = 2 - first;
    SCOPED_TRACE(first);
    hal::CameraResourceCost cost;
    ASSERT_EQ(bench.camera(first).device().GetResourceCost(&cost), android::OK);
    EXPECT_THAT(cost.conflicting_devices, testing::ElementsAre(second));
    const auto session = bench.Open(first, {"yuv:640x480"});
    session->Take();
    EXPECT_EQ(bench.camera(second).Open([](auto) {}, [](const auto&) {}), nullptr);
    session->TakeSeries(5);
  }
}

TEST(RawBatches, ThoseThatAPreviewLeavesIncompleteAndThePhotosAfterItAreTaken) {
  LoadedDevice bench(kBench);
  WatchedSession session(bench.camera(1), bench.MakeStreams(1, {"raw10:1280x960"}),
                         {.settings = {"com.vorivu.rezaz.HfrRawBatchSize=4"}});
  for (int i = 0; i < 6; ++i) ASSERT_EQ(session.Submit(), android::OK);
  session.StopRepeating();
  for (int i = 0; i < 3; ++i) ASSERT_EQ(session.Submit(), android::OK);
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good, 9);
}

TEST(TwoCameras, MayBothBeOpenedBeforeTheirFirstRequests) {
  LoadedDevice bench(kBench);
  const auto rear = bench.Open(0, {"yuv:640x480,preview"});
  const auto front = bench.Open(1, {"yuv:640x480,preview"});
  front->Skip(2);
  rear->Skip(2);
}

// The front camera joins when the rear one's frames have ended, which a flush does at once.
TEST(TwoCameras, AFlushDropsTheLongExposuresThatTheOtherWaitsFor) {
  using namespace std::chrono_literals;
  LoadedDevice bench(kBench);
  const auto rear = bench.Open(0, {"yuv:640x480,preview"});
  rear->Skip(2);
  bench.warnings().TolerateLostFrames();
  const int good = rear->watched().counts().good;
  for (int i = 0; i < 2; ++i) {
    rear->watched().Submit([](hal::CaptureRequest& request) {
      constexpr int64_t kExposure = 3'000'000'000;
      request.settings->Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
      request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, kExposure);
      request.settings->Set<int64_t>(ANDROID_SENSOR_FRAME_DURATION, kExposure);
    });
  }
  auto front = std::async(std::launch::async, [&] { return bench.Open(1, {"yuv:640x480,preview"}); });
  std::this_thread::sleep_for(1s);  // it waits by now, or this shows nothing
  rear->watched().Flush();
  EXPECT_EQ(rear->watched().counts().good, good);
  front.get()->Skip(2);
  rear->Skip(2);
}

using BenchPictures = CameraHostTest;

TEST_F(BenchPictures, AZoomSweepGoesInEqualFactorsAndItsResultsSaySo) {
  ASSERT_EQ(Run("--device=bench -c2 -s yuv:640x480 --scene=spiral --zoom=1:4 --skip=2 --frames=3 --results "
                "--property=vendor.camera.debug.enable_request_override=false"),
            0)
      << errors_;
  EXPECT_EQ(errors_, "");
  for (int i = 0; i < 3; ++i) {
    const auto [rising, falling] = MeasureSpiral(DecodeImage(Read(fmt::format("frame-{:04}-yuv.ppm", 2 + i))));
    EXPECT_NEAR(rising / (1 << i), 1, 0.02) << "zoom " << (1 << i);
    EXPECT_NEAR(falling / (1 << i), 1, 0.02) << "zoom " << (1 << i);
    EXPECT_THAT(Read(fmt::format("frame-{:04}.txt", 2 + i)),
                testing::HasSubstr(fmt::format("android.control.zoomRatio={}\n", 1 << i)));
  }
}

// A batch begins when all its requests are there, so there must be room for them.
TEST_F(BenchPictures, TheLargestBatchOfRawFramesIsTaken) {
  ASSERT_EQ(Run("--device=bench -c1 -s raw10 -n 16 --set=com.vorivu.rezaz.HfrRawBatchSize=16"), 0) << errors_;
  EXPECT_FALSE(Read("frame-0015-raw10.pgm").empty());
}

TEST_F(BenchPictures, TheUsersOwnPictureIsTheScene) {
  using namespace std::string_literals;
  // The camera sees the middle of so wide a picture.
  ASSERT_TRUE(android::base::WriteStringToFile("P6 4 1 255\n\x40\x40\xC0\xC0\x40\x40\x40\xC0\xC0\x40\x40\xC0"s,
                                               directory_ / "own.ppm"));
  ASSERT_EQ(Run("--device=bench -c1 -s yuv:320x240 --scene=../own.ppm --skip=10"), 0) << errors_;
  const Image image = DecodeImage(Read("frame-0010-yuv.ppm"));
  const Patch left = MeasurePatch(image, {0.05, 0.4, 0.1, 0.2});
  const Patch right = MeasurePatch(image, {0.85, 0.4, 0.1, 0.2});
  EXPECT_GT(left.red, left.green + 40);
  EXPECT_GT(right.green, right.red + 40);
}

}  // namespace
}  // namespace host
