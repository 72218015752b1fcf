#include "rezaz/core/tof/tof_node.h"

#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using enum TofSensorKind;

TEST(LdafParamsTest, FollowThePresetAndRefuseWhatTheSensorCannotDo) {
  ASSERT_OK_AND_ASSIGN(const auto params, MakeLdafParams({.zone_mode = 3, .value_a_override = 25}, kConfigurableZones));
  EXPECT_EQ(params->zone_config->preset_index, 2);
  EXPECT_EQ(params->zone_config->value_a, 25);
  EXPECT_EQ(params->zone_config->value_b, 5000);
  EXPECT_FALSE((*MakeLdafParams({.zone_mode = 7}, kConfigurableZones))->zone_config->preset_index.has_value());

  EXPECT_FALSE(MakeLdafParams({.zone_mode = 0}, kConfigurableZones)->has_value());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 5}, kFixedZones)->has_value());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 5}, kConfigurableZones).ok());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 1}, kFixedZones).ok());
  EXPECT_FALSE(MakeLdafParams({.zone_mode = 5, .value_b_override = 1}, kFixedZones).ok());
}

}  // namespace
}  // namespace rezaz
