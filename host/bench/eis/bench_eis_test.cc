#include <gtest/gtest.h>

#include "host/test_support/steadiness.h"

namespace host {
namespace {

constexpr uint32_t kWide = 2;

// In real time: after a pause, which a busy computer would make of patience, the correction begins anew.
TEST(BenchEisTest, AStabilisedLensDoesNotDisturbTheVideo) {
  const auto measure = [](bool stabilised, const char* lens_mode) {
    LoadedDevice device(kBench, {"vendor.camera.sim.shake=20", "vendor.camera.sim.texture=0",
                                 "vendor.camera.sim.pacing=real", "vendor.camera.sim.speed=0.25"});
    for (const char* report :
         {"(LATE_REQUEST)", "dropped sensor frame(s)", "detected frequent frame drops", "skipped by sensor)",
          "Skipping configuration of frames", "Saving output due to high drop rate", "Frame Drop Dump"}) {
      device.warnings().Tolerate(report);
    }
    return MeasureWander(device, kWide, stabilised, {std::string("android.lens.opticalStabilizationMode=") + lens_mode})
        .video;
  };
  EXPECT_LT(measure(/*stabilised=*/true, "1"), measure(/*stabilised=*/false, "0") / 4);
}

}  // namespace
}  // namespace host
