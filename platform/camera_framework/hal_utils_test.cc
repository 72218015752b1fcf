/*
 * Checks both session comparisons against one table of frame-rate changes, with the high-speed one
 * always asked in constrained high-speed mode.
 */
#include "platform/camera_framework/hal_utils.h"

#include <gtest/gtest.h>

#include <array>

namespace android::vorivu_camera_hal {
namespace {

using Fps = std::array<int32_t, 2>;

// The old session keeps the default stabilization 0, so a case with 1 changes a parameter other
// than the range.
std::unique_ptr<HalCameraMetadata> Parameters(Fps fps, uint8_t stabilization = 0) {
  auto parameters = HalCameraMetadata::Create(0, 0);
  parameters->Set<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, fps);
  parameters->Set(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, stabilization);
  return parameters;
}

TEST(HalUtilsTest, ASessionGoesOnWhileOnlyTheLowerFrameRateChanges) {
  // Equal ranges pass even at 60, a changed lower end passes the normal check only up to 30, a
  // changed upper end fails both, and so does changed stabilization with equal ranges.
  const struct {
    Fps before, after;
    uint8_t stabilization;
    bool normal, high_speed;
  } kCases[] = {
      {{15, 30}, {30, 30}, 0, true, true},     {{60, 60}, {60, 60}, 0, true, true},
      {{30, 120}, {120, 120}, 0, false, true}, {{15, 24}, {15, 30}, 0, false, false},
      {{30, 30}, {30, 30}, 1, false, false},
  };
  for (const auto& c : kCases) {
    const auto before = Parameters(c.before), after = Parameters(c.after, c.stabilization);
    // Names the index of the failing case.
    SCOPED_TRACE(&c - kCases);
    EXPECT_EQ(IsSessionParameterCompatible(before.get(), after.get()), c.normal);
    EXPECT_EQ(IsHighSpeedModeFpsCompatible(StreamConfigurationMode::kConstrainedHighSpeed, before.get(), after.get()),
              c.high_speed);
  }
}

}  // namespace
}  // namespace android::vorivu_camera_hal
