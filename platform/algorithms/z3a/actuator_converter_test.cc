#include "platform/algorithms/z3a/actuator_converter.h"

#include <gtest/gtest.h>

#include <cmath>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz::z3a {
namespace {

TEST(ActuatorConverterTest, ConvertsBothWaysWithinEachCamerasTravel) {
  const AutoFocusCalibration calibration = {.infinity_select_dac = 200, .macro_select_dac = 600};
  const AutoFocusCalibration blank;
  const LensDescription lens = {.focal_length = 16, .near_focus_distance = 0.1};
  ActuatorConverter converter;
  ASSERT_OK(converter.GetActuatorInfo({.camera_id = 1, .calibration = &calibration, .lens = &lens}));
  ASSERT_OK(converter.GetActuatorInfo({.camera_id = 2, .calibration = &blank}));

  const std::pair<FocusRequest, RawFocusTarget> kCases[] = {
      {{.camera_id = 1, .position = 0.25}, {0.25, 500, 7.8125}},
      {{.camera_id = 1, .code = 300, .unit = 1}, {0.75, 300, 2.8409}},
      {{.camera_id = 1, .position = INFINITY}, {1, 200, 0}},
      {{.camera_id = 1, .code = 5000, .unit = 1}, {0, 600, 10}},
      {{.camera_id = 2, .code = 1023, .unit = 1}, {0, 1023, 0}},
      {{.camera_id = 3, .position = 1}, {1, 0, 0}},
  };
  for (const auto& [request, expected] : kCases) {
    ASSERT_OK_AND_ASSIGN(const RawFocusTarget target, converter.Convert(request));
    EXPECT_EQ(target.code, expected.code);
    EXPECT_FLOAT_EQ(target.position, expected.position);
    EXPECT_NEAR(target.focus_distance, expected.focus_distance, 1e-3);
  }
  EXPECT_THAT(converter.Convert({.position = NAN}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(converter.Convert({.unit = 2}), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz::z3a
