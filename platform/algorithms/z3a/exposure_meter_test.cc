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

TEST(ExposureMeterTest, LightThingsLackWhiteAndColorfulOnesDoNot) {
  using View = MeteredFrame::View;
  using Colors = MeteredFrame::Colors;
  const auto number = [](float column, float row) { return static_cast<int>(2 * column + 16 * (2 * row)); };
  const struct {
    const char* name;
    View view;
    Colors colors;
    double least, most;  // stops
  } kThings[] = {
      {"a page", [&](float x, float y) { return number(x, y) % 12 == 0 ? 0.05F : 1.2F; }, nullptr, 1, 1.5},
      {"one in lamp light", [&](float x, float y) { return number(x, y) % 12 == 0 ? 0.05F : 1.2F; },
       [](float, float) { return MeteredFrame::Color{0.8F, 1, 0.28F}; }, 1, 1.5},
      {"gravel", [&](float x, float y) { return std::exp2(number(x, y) * 7 % 16 / 4.0F - 2); }, nullptr, 0, 0.7},
      {"a lawn", [&](float x, float y) { return std::exp2(number(x, y) * 7 % 16 / 4.0F - 2); },
       [](float, float) { return MeteredFrame::Color{0.3F, 1, 0.1F}; }, 0, 0.1},
      {"a room with a window", [](float x, float y) { return x < 2 && y < 4 ? 60 : 1; }, nullptr, 0, 0},
  };
  for (const auto& [name, view, colors, least, most] : kThings) {
    SCOPED_TRACE(name);
    const MeteredFrame::Color color = colors ? colors(0, 0) : MeteredFrame::Color{1, 1, 1};
    const bool is_lamp = color[0] > 0.5F;
    const WhiteBalanceConfig white_balance = {.r = is_lamp ? 1 / color[0] : 1, .b = is_lamp ? 1 / color[2] : 1};
    for (const float exposure : {20, 40, 55}) {
      const MeteredFrame frame(view, exposure, /*speck=*/1, colors);
      const double missing = ExposureMeter().Read(*frame.input, {}, white_balance)->missing_white.min;
      EXPECT_GE(missing, least) << exposure;
      EXPECT_LE(missing, most) << exposure;
    }
  }
}

}  // namespace
}  // namespace rezaz::z3a
