#include "rezaz/api/sensor/flash_device_spec.h"

#include <cmath>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace rezaz_api {
namespace {

using ::testing::ElementsAre;

constexpr FlashDeviceSpec kTwoLeds = {.min_torch_current = 20,
                                      .max_torch_current = 420,
                                      .min_strobe_current = 100,
                                      .max_strobe_current = 1700,
                                      .num_leds = 2,
                                      .max_flash_level = 5,
                                      .max_vendor_level = 200};

TEST(FlashDeviceSpecTest, LedsShareTheCurrentOfAClampedLevel) {
  EXPECT_THAT(kTwoLeds.TorchCurrentsFromFlashLevel(-3), ElementsAre(10, 10));
  EXPECT_THAT(kTwoLeds.TorchCurrentsFromFlashLevel(3), ElementsAre(110, 110));
  EXPECT_THAT(kTwoLeds.StrobeCurrentsFromFlashLevel(99), ElementsAre(850, 850));
  EXPECT_THAT(kTwoLeds.TorchCurrentsFromVendorFlashLevel(50), ElementsAre(60, 60));
}

TEST(FlashDeviceSpecTest, CurrentGivesTheNearestLevel) {
  EXPECT_EQ(*kTwoLeds.FlashLevelFromTorchCurrent(169), 2);
  EXPECT_EQ(*kTwoLeds.FlashLevelFromTorchCurrent(171), 3);
  EXPECT_EQ(*kTwoLeds.FlashLevelFromStrobeCurrent(1700), 5);
  EXPECT_EQ(*kTwoLeds.VendorFlashLevelFromTorchCurrent(20), 0);
  for (float current : {19.0F, 421.0F, NAN}) {
    EXPECT_EQ(kTwoLeds.FlashLevelFromTorchCurrent(current).status().code(), rezaz::StatusCode::kOutOfRange);
  }
}

TEST(FlashDeviceSpecTest, SingleLevelIsTheMaximum) {
  const FlashDeviceSpec spec = {.min_torch_current = 10, .max_torch_current = 90};
  EXPECT_THAT(spec.TorchCurrentsFromFlashLevel(1), ElementsAre(90));
  EXPECT_EQ(*spec.FlashLevelFromTorchCurrent(10), 1);
}

}  // namespace
}  // namespace rezaz_api
