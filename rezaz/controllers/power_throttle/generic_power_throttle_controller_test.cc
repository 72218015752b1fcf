/*
 * Checks the throttle rules through the public interface. A table asks one question per row and
 * compares the decision as text; the other tests cover what a controller keeps between calls: a
 * session for each camera, the switches it read when it was built, the last logged decisions and
 * the hint source.
 */
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"

#include <gmock/gmock.h>

#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/power_throttle/test_support/throttle_case.h"

namespace rezaz {
namespace {

using enum PowerMode;
using enum ThrottleFeature;
using testing::HasSubstr;
using testing::Not;

// The frame rate rows show the borders. Face detection runs at 15 for sessions of 60 and 240, but
// at 30 for 120, which lies outside both ranges of SlowsFaceDetection. A following camera at zoom
// 3 is between fusion_zoom_min 2.5 and fusion_zoom_max 4.7 and gets 24, which is 30 times
// kReducedShare 0.8; zoom 5 is outside and gets 30.
TEST(GenericPowerThrottleControllerTest, DecidesByHeatSessionAndRequest) {
  const ThrottleCase cases[] = {
      {kTnrDenoise, "no throttle", {.mode = kLowPowerUltra}},
      {kTnrDenoise, "bypass", {.mode = kLowPowerUltra, .fps = {60, 60}}},
      {kTnrDenoise, "bypass", {.mode = kLowPowerUltra, .preview_only = true}},
      {kTnrDenoise, "no throttle", {.mode = kLowPowerLight, .fps = {60, 60}}},
      {kTnrDenoise, "bypass", {.mode = kLowPowerExtreme}},
      {kTnrDenoise, "no throttle", {.mode = kLowPowerExtreme, .first_party = true, .bokeh = true}},
      {kTnrDenoise, "bypass", {.mode = kLowPowerExtreme, .bokeh = true}},
      {kTnrDenoise, "no throttle", {.first_party = true, .gain = 1}},
      {kMulticlassSegmentation, "bypass", {.mode = kLowPowerExtreme}},
      {kLocalToneMapping, "no throttle", {.mode = kLowPowerExtreme}},
      {kAdaptiveStream, "bypass", {.mode = kLowPowerLight, .fps = {60, 60}}},
      {kThreeA, "at 30fps", {}},
      {kThreeA, "at 15fps", {.conferencing = true}},
      {kFaceDetection, "at 30fps", {.fps = {120, 120}}},
      {kFaceDetection, "at 15fps", {.fps = {60, 60}}},
      {kFaceDetection, "at 15fps", {.fps = {240, 240}}},
      {kFaceDetection, "bypass", {.lens = LensType::kWide, .follows = true, .deblur = true}},
      {kFaceDetection, "at 30fps", {.lens = LensType::kWide, .deblur = true}},
      {kFrontEndPowerSaveMode, "bypass", {.lens = LensType::kWide, .follows = true, .deblur = true}},
      {kFrontEndPowerSaveMode, "no throttle", {.lens = LensType::kTele, .follows = true, .deblur = true}},
      {kDavad, "at 1fps", {.lens = LensType::kTele, .follows = true, .decimation = 2}},
      {kDavad, "at 30fps", {.lens = LensType::kTele, .follows = true}},
      {kAeStats, "bypass", {.lens = LensType::kTele, .follows = true, .decimation = 2}},
      {kGlobalFrameRate, "at 30fps", {.mode = kLowPowerLight}},
      {kGlobalFrameRate, "at 24fps", {.mode = kLowPowerLight, .first_party = true}},
      {kGlobalFrameRate, "at 30fps", {.mode = kLowPowerLight, .fps = {24, 60}, .first_party = true}},
      {kGlobalFrameRate, "at 24fps", {.mode = kLowPowerLight, .conferencing = true}},
      {kGlobalFrameRate, "at 24fps", {.capture_state = 1}},
      {kGlobalFrameRate, "at 30fps", {.mode = kLowPowerLight, .first_party = true, .capture_state = 2}},
      {kGlobalFrameRate, "at 24fps", {.follows = true, .zoom = 3}},
      {kGlobalFrameRate, "at 30fps", {.follows = true, .zoom = 5}},
      {kRemosaic, "bypass", {.mode = kLowPowerExtreme}},
      {kBlurRefinement, "NoOp", {}},
  };
  // One controller can serve all rows because Ask configures the camera's session anew before each
  // question.
  GenericPowerThrottleController controller;
  for (const ThrottleCase& row : cases) {
    // The row must be bound by reference, since its distance from the start of the array is the
    // printed index, counted from 0.
    EXPECT_EQ(Ask(controller, row.feature, row.situation), row.decision) << "row " << &row - cases;
  }
}

TEST(GenericPowerThrottleControllerTest, ASecondOpenCameraLeavesTheFirstItsFrameRate) {
  const CameraCharacteristics characteristics;
  const CameraId rear(&characteristics, 0, 0);
  const CameraId front(&characteristics, 1, 1);
  const CameraId unnamed(&characteristics, 2, 2);
  GenericPowerThrottleController controller;
  // The order matters: the front camera comes last, so its session is also the one kept for
  // cameras that were not configured.
  controller.UpdateConfig(rear, {.min_fps = 60, .max_fps = 60}, nullptr);
  controller.UpdateConfig(front, {.min_fps = 30, .max_fps = 30}, nullptr);
  const auto limit = [&](const CameraId& camera) {
    return controller.GetThrottleDecision({camera, kGlobalFrameRate, kNormal, 0}).frame_rate_limit();
  };
  // This would be 30 if only the latest session were kept.
  EXPECT_EQ(limit(rear), 60);
  EXPECT_EQ(limit(front), 30);
  // No session names this camera, so it falls back to the front camera's.
  EXPECT_EQ(limit(unnamed), 30);
}

TEST(GenericPowerThrottleControllerTest, PropertiesOverrideTheDevicesSwitches) {
  // Both properties must be set before the controller is built, because the base class reads the
  // overrides once, in its constructor.
  const platform::ScopedProperty slow_sessions("vendor.camera.debug.30fps_low_power_throttle_enabled", "true");
  const platform::ScopedProperty segmentation("vendor.camera.debug.segmentation_low_power_throttle_enabled", "false");
  GenericPowerThrottleController controller;
  // Without the property the same situation gives "no throttle", as in the first row of the table.
  EXPECT_EQ(Ask(controller, kTnrDenoise, {.mode = kLowPowerUltra}), "bypass");
  EXPECT_EQ(Ask(controller, kSegmentation, {.mode = kLowPowerExtreme}), "no throttle");
}

TEST(GenericPowerThrottleControllerTest, LogsADecisionOncePerSession) {
  GenericPowerThrottleController controller;
  const auto log_of_asking = [&] {
    // A fresh capture for each call, so that text from an earlier question cannot satisfy a later
    // expectation.
    LogCapture log;
    controller.GetThrottleDecision({CameraId(nullptr, 3, 3), kThreeA, kNormal, 7});
    return log.text();
  };
  // A first decision is compared with "no throttle", so it is logged only because 3A gets a rate
  // limit here.
  EXPECT_THAT(log_of_asking(), HasSubstr("camera thermal status: 3A at 30fps for camera 3 at frame 7"));
  EXPECT_THAT(log_of_asking(), Not(HasSubstr("camera thermal status")));
  // Configuring any camera clears the remembered decisions of all of them, so the same answer is
  // logged again.
  controller.UpdateConfig({}, {}, nullptr);
  EXPECT_THAT(log_of_asking(), HasSubstr("camera thermal status"));
}

TEST(GenericPowerThrottleControllerTest, PassesOnOneUseCaseOfTheProvider) {
  AppConfigHints provided{.power_mode_hint = kLowPowerLight, .binning_hint = 1, .use_case_hint = 2};
  // The source captures by reference, so the change to the hints below reaches the controller
  // without building another.
  GenericPowerThrottleController controller({}, [&](const CameraId&) { return provided; });
  // The power mode and binning hints are dropped even when the use case is followed.
  EXPECT_EQ(controller.GetExternalAppHints({}), AppConfigHints{.use_case_hint = 2});
  provided.use_case_hint = 3;
  EXPECT_EQ(controller.GetExternalAppHints({}), AppConfigHints());
}

}  // namespace
}  // namespace rezaz
