#include "platform/algorithms/z3a/illuminant_locus.h"

#include <gtest/gtest.h>

#include <cmath>

namespace rezaz::z3a {
namespace {

constexpr WhiteBalanceCalibration kWarm = {.r_over_g = 0.8F, .b_over_g = 0.4F, .cct = 3000};
constexpr WhiteBalanceCalibration kCool = {.r_over_g = 0.4F, .b_over_g = 0.8F, .cct = 6000};

TEST(IlluminantLocusTest, RunsThroughTheModulesOwnLightsAndEndsAtPlausibleTemperatures) {
  const IlluminantLocus locus(std::vector{kWarm, kCool, {.cct = 4500, .type = WhiteBalanceDataType::kLightPanel}});
  EXPECT_FLOAT_EQ(locus.GainsAt(3000).b, 2.5);
  EXPECT_NEAR(locus.TemperatureOf({.r = 2, .b = 2}), 4000, 1);
  EXPECT_NEAR(locus.TemperatureOf(locus.GainsAt(9000)), 9000, 1);
  EXPECT_NEAR(locus.TemperatureOf({.r = 1e30F, .b = 1e-30F}), 15000, 1);
}

TEST(IlluminantLocusTest, AnUnusableCalibrationGivesWayToATypicalSensor) {
  const std::vector<WhiteBalanceCalibration> kCases[] = {
      {}, {kWarm}, {kWarm, kWarm}, {{.cct = 3000}, {.cct = 6000}}, {kWarm, {.r_over_g = NAN}}, {kWarm, {.cct = 0}}};
  for (const auto& calibration : kCases) EXPECT_NEAR(IlluminantLocus(calibration).TemperatureOf({}), 5000, 1);
}

}  // namespace
}  // namespace rezaz::z3a
