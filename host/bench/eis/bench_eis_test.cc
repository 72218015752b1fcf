#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>

#include "host/test_support/measure.h"
#include "host/test_support/steadiness.h"

namespace host {
namespace {

constexpr uint32_t kLogical = 0;
constexpr uint32_t kWide = 2;

TEST(BenchEisTest, AStabilisedLensDoesNotDisturbTheVideo) {
  const auto measure = [](bool stabilised, const char* lens_mode) {
    ShakingDevice device(kBench, {"vendor.camera.sim.texture=0"});
    return MeasureWander(device, kWide, stabilised, {std::string("android.lens.opticalStabilizationMode=") + lens_mode})
        .video;
  };
  EXPECT_LT(measure(/*stabilised=*/true, "1"), measure(/*stabilised=*/false, "0") / 4);
}

// Without look-ahead the rectifying node steadies the preview, as the templates want it, beside the lens.
TEST(BenchEisTest, TheWarpTakesFromThePreviewWhatTheLensLeaves) {
  constexpr int kStart = 8, kFrames = 50;
  const auto measure = [](const char* lens_mode, const char* video_mode) {
    ShakingDevice device(kBench, {"vendor.camera.sim.texture=0"});
    const auto session = device.Open(kWide, {"yuv:640x480,preview"});
    session->SetExposure();
    session->Set({std::string("android.lens.opticalStabilizationMode=") + lens_mode,
                  std::string("android.control.videoStabilizationMode=") + video_mode});
    const std::vector<Photo> photos = session->TakeSeries(kStart + kFrames);
    double sum = 0, squares = 0;
    for (int i = kStart; i < kStart + kFrames; ++i) {
      const double edge = MeasureWhiteEdge(photos[i].image());
      sum += edge;
      squares += edge * edge;
    }
    return std::sqrt(std::max(squares / kFrames - sum * sum / kFrames / kFrames, 0.0));
  };
  const double lens = measure("1", "0");
  EXPECT_LT(lens, 0.8 * measure("0", "0"));
  EXPECT_LT(measure("1", "1"), lens / 2);
}

// With routing the lead's node gets the frames of both cameras; without, the two nodes meet in the controller.
class ZoomedVideo : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(UnroutedAndRouted, ZoomedVideo, testing::Bool());

TEST_P(ZoomedVideo, LosesNoFrameAndNoCameraWaitsInVainForTheOther) {
  constexpr int kFrames = 36;
  LoadedDevice device(kBench, {fmt::format("vendor.camera.debug.enable_multicam_routing={}", GetParam())});
  device.warnings().TolerateLostFrames();  // of a sensor that joins
  const auto session = OpenVideo(device, kLogical, /*stabilised=*/true);
  const auto photos = session->TakeSeries(kFrames, [](int i, hal::CaptureRequest& request) {
    request.settings->Set<float>(ANDROID_CONTROL_ZOOM_RATIO, 0.5f * std::exp2(5.f * i / kFrames));
  });
  for (const Photo& photo : photos) {
    EXPECT_TRUE(photo.files.contains(kPreviewStream) && photo.files.contains(kVideoStream)) << photo.number;
  }
}

}  // namespace
}  // namespace host
