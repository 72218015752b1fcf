#include "rezaz/controllers/lens_devices.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/eeprom_calibration.h"
#include "rezaz/controllers/generic_device_context_options.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/drivers/actuator/actuator_driver.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr char kNode[] = "/dev/qmis-test";  // any node that opens serves as the device's
constexpr char kMissingNode[] = "/dev/qmis-missing";

struct LensDevicesTest : testing::Test, SimulatedMachine {
  LensDevicesTest() {
    options.device_opener = &device_factory();
    options.model_data_controller = std::make_shared<ModelSpecificDataControllerBase>();
  }

  GenericDeviceContextOptions options;
  LensDevices devices;
  DeviceContext context;
};

TEST_F(LensDevicesTest, AnActuatorThatOpensGetsTheDriverOfItsEntry) {
  std::vector<LensType> made;
  const auto constructor = [&](auto, const ModuleSpec& module) -> StatusOr<std::unique_ptr<ActuatorDriver>> {
    made.push_back(module.lens_type);
    return InternalError("dead");
  };
  options.actuator_entries = {
      {kNode, {.lens_type = LensType::kNormal, .instance = SensorInstance::kVirtual}, constructor},
      {kMissingNode, {.lens_type = LensType::kWide}, constructor},
      {kNode, {.lens_type = LensType::kTele}, constructor}};
  devices.Open(options);
  EXPECT_THAT(devices.CreateActuatorControllers(options, nullptr, nullptr, context),
              StatusIs(StatusCode::kInternal, HasSubstr(kNode)));
  EXPECT_THAT(made, ElementsAre(LensType::kTele));
}

TEST_F(LensDevicesTest, AnApertureOfAnUncalibratedModuleIsLeftOutForItsVirtualCameraToo) {
  options.amberlyn_entries = {
      {kNode, "virtual", {.instance = SensorInstance::kVirtual}}, {kMissingNode, "missing"}, {kNode, "real"}};
  devices.Open(options);
  LogCapture log(android::base::WARNING);
  ASSERT_OK(devices.CreateAmberlynControllers(options, EepromCalibration(), context));
  EXPECT_THAT(log.text(),
              AllOf(HasSubstr("amberlyn peripheral: real"), Not(HasSubstr("virtual")), Not(HasSubstr("missing"))));
}

}  // namespace
}  // namespace rezaz
