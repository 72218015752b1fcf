#include "rezaz/controllers/generic_device_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/flash_driver_test_util.h"
#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using testing::HasSubstr;

// Any node that opens serves as the peripheral's.
constexpr char kNode[] = "/dev/qmis-test";

class PeripheralsTest : public testing::Test, public SimulatedMachine {
 protected:
  PeripheralsTest() { options_.device_opener = &device_factory(); }

  GenericDeviceContextOptions options_;
};

TEST_F(PeripheralsTest, OnlyAFlashThatPowersUpAndDownIsRegistered) {
  struct {
    std::string node;
    FlashScript script;
    std::string complaint;
  } cases[] = {
      {kNode, {}, ""},
      {kNode, {.power_up = InternalError("dead")}, "Flash device (/dev/qmis-test) failed to power up, disabling it"},
      {kNode, {.power_down = InternalError("stuck")}, "Failed to create flash, "},
      {"/dev/qmis-flash", {}, "Failed to create flash, "},
  };
  for (auto& [node, script, complaint] : cases) {
    options_.flash_entries = {{node, [&](auto) -> StatusOr<std::unique_ptr<FlashDriver>> {
                                 return std::unique_ptr<FlashDriver>(std::make_unique<ScriptedFlashDriver>(&script));
                               }}};
    GenericDeviceContext context;
    LogCapture log(android::base::ERROR);
    ASSERT_OK(context.CreatePeripheralDevices(options_));
    EXPECT_EQ(context.GetController<FlashController>().ok(), complaint.empty());
    EXPECT_THAT(log.text(), HasSubstr(complaint));
  }
  EXPECT_EQ(cases[0].script.power_calls, "+-");
}

TEST_F(PeripheralsTest, AWrongDescriptionOfAnEepromEndsTheStep) {
  options_.eeprom_entries = {{"/dev/qmis-eeprom-fyrax-rear", MakeEepromDriver, {{0, 15}, 2, {{"a", {}}}}, {}}};
  EXPECT_THAT(GenericDeviceContext().CreatePeripheralDevices(options_),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("eeprom-fyrax-rear")));

  options_.simulated_calibration_default = true;
  options_.eeprom_entries = {{"/dev/qmis-eeprom", MakeEepromDriver, {{0, 15}, 1, {{"a", {}}, {"b", {}}}}, {}}};
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH((void)GenericDeviceContext().CreatePeripheralDevices(options_), "is defined twice!");
}

}  // namespace
}  // namespace rezaz
