#include "platform/algorithms/z3a/exposure_meter.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/algorithms/z3a/exposure_camera_test_util.h"

namespace rezaz::z3a {
namespace {

// By it the camera decides whether a photo needs the flash. Compensation washes much out, but an earlier frame has
// shown how bright that is.
TEST(ExposureMeterTest, CompensationDoesNotChangeHowBrightTheSceneIs) {
  ExposureCamera camera;
  camera.view = [](int column, int row) { return std::exp2(column + row - 6); };
  const float usual = camera.Run(60).brightness;
  for (const int32_t steps : {6, 12, -12}) {
    camera.Set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, steps);
    EXPECT_NEAR(camera.Run(30).brightness, usual, 0.15) << steps;
  }
}

}  // namespace
}  // namespace rezaz::z3a
