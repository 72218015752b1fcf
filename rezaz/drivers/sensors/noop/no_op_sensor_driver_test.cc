#include "rezaz/drivers/sensors/noop/no_op_sensor_driver.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

namespace rezaz {
namespace {

TEST(NoOpSensorTest, StreamsFromTheTestDeviceWithoutWritingToIt) {
  SensorRig rig;
  const SensorModuleDescription real[] = {
      {"/dev/qmis-sensor-gorlan-rear", "GORLAN", nullptr, {.name = "rear", .supports_suspend = true}}};
  const SensorModuleDescription module = RegisterNoOpSensorFactory(real).at(0);
  EXPECT_EQ(module.device_node, "/dev/qmis-test");
  EXPECT_FALSE(module.description.supports_suspend);  // other cameras may stream from the device
  ASSERT_OK_AND_ASSIGN(const auto sensor,
                       module.factory(rig.OpenClient("test"), module.description, SensorRig::Options(), std::nullopt));
  EXPECT_EQ(sensor->GetModuleInfo().name, "rear");
  EXPECT_GE(sensor->GetProperties().settings_range.exposure_time_ns.max, 16'000'000'000);

  ASSERT_OK(sensor->PowerUpAndLoadSettings());
  ASSERT_OK(sensor->SetMode({.size = {1920, 1080}, .frame_rate_range = {30, 30}}));
  EXPECT_EQ(sensor->GetModeInfo()->output.image.size, Size(4080, 3064));
  rig.Apply(*sensor, {.exposure_time = Milliseconds(10)});
  ASSERT_OK(sensor->PrepareStart(false));
  ASSERT_OK(sensor->StreamOn(0, nullptr));
  const SensorRig::Request request = rig.Apply(*sensor, {.exposure_time = Milliseconds(10), .total_gain = 40});
  EXPECT_EQ(request.properties.analog_gain, 32);
  ASSERT_OK(Fence::WaitWithTimeout(request.shutter->GetFence(), kTestTimeout));
  EXPECT_GE(sensor->GetCurrentFrameCount(), 3);
  EXPECT_EQ(request.shutter->GetOptionalTimeOrZero(), 600'000);
  ASSERT_OK(sensor->StreamOff(std::nullopt));
  ASSERT_OK(sensor->PowerDown(false));
  EXPECT_FALSE(rig.IsPowered("test"));
  EXPECT_EQ(rig.machine().CommandCount("test", QMIS_CMD_ID_TRANSACTION_SUBMIT), 1);
}

}  // namespace
}  // namespace rezaz
