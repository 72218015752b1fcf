/*
 * Runs a table of situations through one RuzPowerThrottleController and compares the decision, as
 * text, with the expected one. Each row names a feature, the answer and the fields in which its
 * situation departs from the defaults.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/power_throttle/power_throttle_controller.h"

#include <gtest/gtest.h>

#include "rezaz/controllers/power_throttle/test_support/throttle_case.h"

namespace rezaz {
namespace {

using enum PowerMode;
using enum ThrottleFeature;

// The rows come in contrasting pairs around a boundary: a gain of 15 bypasses denoising but 16,
// the threshold, does not, and kStandby halves 3A yet leaves multicam sync alone.
TEST(RuzPowerThrottleControllerTest, DecidesByHeatSessionAndRequest) {
  const ThrottleCase cases[] = {
      {kFaceDetection, "at 30fps", {.mode = kLowPowerExtreme}},
      {kFaceDetection, "at 15fps", {.mode = kLowPowerUltra, .preview_only = true}},
      {kFaceDetection, "at 15fps", {.lens = LensType::kTele, .follows = true}},
      {kFaceDetection, "bypass", {.lens = LensType::kWide, .bokeh = true}},
      {kFaceDetection, "at 30fps", {.lens = LensType::kWide}},  // the bokeh of the session before is forgotten
      {kThreeA, "at 15fps", {.mode = kStandby}},
      {kMurlaneMulticamSync, "no throttle", {.mode = kStandby}},
      {kMurlaneMulticamSync, "bypass", {.mode = kLowPowerLight, .fps = {60, 60}}},
      {kAdaptiveStream, "no throttle", {.mode = kLowPowerLight, .fps = {60, 60}}},
      {kGlobalFrameRate, "at 24fps", {.mode = kLowPowerUltra, .first_party = true}},
      {kGlobalFrameRate, "at 30fps", {.mode = kLowPowerUltra, .fps = {30, 60}, .first_party = true}},
      {kGlobalFrameRate, "at 60fps", {.mode = kLowPowerUltra, .fps = {60, 60}, .first_party = true}},
      {kGlobalFrameRate, "at 30fps", {.first_party = true}},
      {kGlobalFrameRate, "at 48fps", {.fps = {60, 60}, .capture_state = 1}},
      {kTnrDenoise, "bypass", {.first_party = true, .gain = 15}},
      {kTnrDenoise, "no throttle", {.first_party = true, .gain = 16}},
      {kTnrDenoise, "no throttle", {.first_party = true, .bokeh = true, .gain = 15}},
      {kTnrDenoise, "no throttle", {.fps = {30, 30}, .first_party = true, .gain = 15}},
      {kSegmentation, "bypass", {.mode = kLowPowerUltra, .fps = {60, 60}}},
      {kMulticlassSegmentation, "no throttle", {.mode = kLowPowerUltra, .fps = {60, 60}}},
      {kDavad, "bypass", {.lens = LensType::kWide, .follows = true, .deblur = true}},
      {kDavad, "at 1fps", {.lens = LensType::kTele, .follows = true}},
  };
  // Shared by all rows on purpose, since the controller keeps session state between queries. The
  // order matters: the plain wide-lens row has to follow the bokeh row to show that nothing is
  // carried over.
  RuzPowerThrottleController controller;
  for (const ThrottleCase& row : cases) {
    // The row number in a failure message counts from zero.
    EXPECT_EQ(Ask(controller, row.feature, row.situation), row.decision) << "row " << &row - cases;
  }
}

}  // namespace
}  // namespace rezaz
