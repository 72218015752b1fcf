#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>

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
