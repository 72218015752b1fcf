#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "host/test_support/measure.h"
#include "host/test_support/steadiness.h"
#include "platform/android/services/simulated_eco.h"
#include "platform/android/services/simulated_services.h"

namespace host {
namespace {

// Of a flat patch, before and after the encoder reports a coarse quantiser.
std::pair<double, double> MeasureNoise(const std::vector<std::string>& properties) {
  constexpr int kSettled = 12;  // frames until the report has had its effect
  LoadedDevice tablet(kTablet, properties);
  const auto encoder = platform::GetSimulatedEco()->AddSession(640, 480);
  const auto session = tablet.Open(0, {"yuv:640x480,preview"});
  session->SetExposure(2'500'000, 1600);
  session->Set({"android.noiseReduction.mode=0"});  // or there would be too little to lower
  const auto take = [&] {
    return MeasurePatch(session->TakeSeries(kSettled).back().image(), ChartPatchArea(kMidGreyPatch)).noise;
  };
  const double before = take();
  platform::SimulatedEcoSession::ECOData report;
  report.setInt32("frame-avg-qp", 40);
  encoder->Push(report);
  platform::DrainBinderThread();
  return {before, take()};
}

TEST(EncoderAwareFilter, LowersTheNoiseOnceTheEncoderIsShortOfBits) {
  const auto [before, after] = MeasureNoise({});
  EXPECT_LT(after, 0.7 * before);
  const auto [plain_before, plain_after] = MeasureNoise({"vendor.camera.debug.bypass_eaf_algo=true"});
  EXPECT_GT(plain_after, 0.8 * plain_before);
}

// The greatest step between neighbouring columns, free of noise: an edge of the white patch.
double MeasureSteepestEdge(const Image& image) {
  const Area patch = ChartPatchArea(kWhitePatch, kStabilisedZoom);
  const int top = std::lround(patch.top * image.height);
  const int bottom = std::lround((patch.top + patch.height) * image.height);
  double steepest = 0, last = 0;
  for (int x = 0; x < image.width; ++x) {
    double sum = 0;
    for (int y = top; y < bottom; ++y) sum += image.At(x, y, 1);
    const double mean = sum / (bottom - top);
    if (x > 0) steepest = std::max(steepest, std::abs(mean - last));
    last = mean;
  }
  return steepest;
}

TEST(EncoderAwareFilter, PicturesGoOnWithoutItsServiceAndWhenThatDies) {
  for (const bool is_there : {false, true}) {
    SCOPED_TRACE(is_there);
    {
      LoadedDevice tablet(kTablet, {}, [&] {
        if (!is_there) platform::RemoveService("media.ecoservice");
      });
      for (const char* const complaint : {"ecoservice", "EcoService"}) tablet.warnings().Tolerate(complaint);
      const auto session = tablet.Open(0, {"yuv:640x480,preview"});
      session->Skip(2);
      if (is_there) platform::KillBinder(platform::GetSimulatedEco()->asBinder().get());
      session->Skip(6);
    }
    platform::ResetServices();
  }
}

TEST(BlurRefinement, SteepensTheEdgesOfAShakenVideo) {
  constexpr int kFrames = 30;
  const auto measure = [](const std::string& is_on) {
    LoadedDevice tablet(kTablet,
                        {"vendor.camera.sim.shake=20", "vendor.camera.debug.force_blur_refinement_on=" + is_on});
    double sum = 0;
    for (const Photo& photo : OpenVideo(tablet, 0, /*stabilised=*/true)->TakeSeries(kFrames))
      sum += MeasureSteepestEdge(photo.image(kVideoStream));
    return sum / kFrames;
  };
  EXPECT_GT(measure("true"), 1.1 * measure("false"));
}

}  // namespace
}  // namespace host
