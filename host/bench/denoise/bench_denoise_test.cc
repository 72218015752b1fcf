#include <algorithm>
#include <numeric>

#include <gtest/gtest.h>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"

namespace host {
namespace {

TEST(BenchDenoise, AStillSceneLosesItsNoise) {
  constexpr uint32_t kFrontCamera = 1;
  constexpr Area kCentre{0.47, 0.47, 0.06, 0.06};
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.texture=0"});
  const auto session = bench.Open(kFrontCamera, {"yuv:640x480"});
  session->SetExposure();
  session->Set({"android.control.awbMode=5"});  // daylight
  const std::vector<Photo> photos = session->TakeSeries(11);
  const Patch first = MeasurePatch(photos[0].image(), kCentre), last = MeasurePatch(photos[10].image(), kCentre);
  EXPECT_LT(last.noise, 0.7 * first.noise);
  EXPECT_NEAR(last.luma, first.luma, 3);
  session->Set({"android.noiseReduction.mode=0"});
  EXPECT_GT(MeasurePatch(session->Take().image(), kCentre).noise, 0.8 * first.noise);
}

// The gyroscope refines what the align block has measured; the learned aligner finds the motion by itself.
TEST(BenchDenoise, AShakingSceneLosesItsNoiseWithEachAligner) {
  constexpr uint32_t kFrontCamera = 1;
  for (const std::string aligner : {"refine_gmv", "force_enable_ml_aligner"}) {
    SCOPED_TRACE(aligner);
    LoadedDevice bench(kBench, {"vendor.camera.sim.shake=4", "vendor.camera.sim.texture=0",
                                "vendor.camera.debug." + aligner + "=true"});
    const auto session = bench.Open(kFrontCamera, {"yuv:1280x960"});
    session->SetExposure(2'500'000, 1600);
    session->Set({"android.control.awbMode=5"});  // daylight
    // On a busy machine the sensor may skip a frame, after which the denoise begins anew.
    const std::vector<Photo> photos = session->TakeSeries(15);
    std::vector<float> noise, rise;
    for (const Photo& photo : photos) {
      noise.push_back(MeasurePatch(photo.image(), ChartPatchArea(kMidGreyPatch)).noise);
      rise.push_back(MeasureWhiteEdgeRise(photo.image()));
    }
    EXPECT_LT(*std::min_element(noise.begin() + 10, noise.end()), 0.7 * noise[0]);
    EXPECT_GT(std::accumulate(rise.begin() + 10, rise.end(), 0.f) / 5, 0.8 * rise[0]);
  }
}

}  // namespace
}  // namespace host
