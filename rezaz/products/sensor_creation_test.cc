#include "rezaz/products/sensor_creation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/products/common/fyrax_module.h"
#include "rezaz/products/vistelpro/vistelpro_device_context.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::IsNull;
using testing::NotNull;

TEST(SensorCreationTest, ADriverGetsTheEventsAndTheRevisionOfItsOwnModule) {
  SimulatedMachine machine;
  SensorDriverOptions given;
  std::optional<uint8_t> given_revision;
  const auto factory = [&](auto client, const auto& info, const auto& options, auto revision) {
    given = options;
    given_revision = revision;
    return MakeSensorDriver(std::move(client), info, options, revision);
  };
  const std::vector<SensorModuleInfo> infos = VistelProDeviceContext::GetSensorStaticDescriptions();
  const std::vector<SensorModuleDescription> modules = {{"/dev/qmis-sensor-gone", "", factory, infos[0]},
                                                        {"/dev/qmis-sensor-gorlan-front", "", factory, infos[1]}};
  struct Revised : SimulatedCalibrationDataController {
    std::optional<uint8_t> GetModuleRevision() const override { return 3; }
  };
  const CalibrationControllers calibration = {{infos[1].module_spec, std::make_shared<Revised>()}};
  SensorCreationOptions options;
  options.sensor_events = {GetSensorEvents(infos[0].csi_port), GetSensorEvents(infos[1].csi_port)};
  const platform::ScopedProperty timestamps("vendor.camera.debug.use_isp_timestamp", "true");

  for (const std::optional<bool> timestamp_default : {std::optional<bool>(), std::optional(false)}) {
    options.isp_timestamp_default = timestamp_default;
    ASSERT_OK_AND_ASSIGN(auto drivers, CreateSensorDrivers(machine.device_factory(), modules, options, calibration));
    EXPECT_THAT(drivers, ElementsAre(IsNull(), NotNull()));
    EXPECT_EQ(given.frame_start_event, HwEvent(0x280));
    EXPECT_EQ(given.frame_end_event, HwEvent(0x181));
    EXPECT_EQ(given.use_isp_timestamp, timestamp_default.has_value());
    EXPECT_EQ(given_revision, 3);
  }
}

}  // namespace
}  // namespace rezaz
