#include "rezaz/drivers/sensors/multisensor/multisensor_coordinator.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/sensors/noop/no_op_sensor_driver.h"
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

namespace rezaz {
namespace {

TEST(MultisensorCoordinatorTest, NoSessionCancelsTheRequestsOfAnotherWithTheSameNumbers) {
  const CameraCharacteristics rear_record = {.module_spec = {}};
  const CameraCharacteristics front_record = {.module_spec = {.position = CameraPosition::kFront}};
  const CameraId rear(&rear_record, 0, 0), front(&front_record, 1, 1);
  SensorRig rig;
  const SensorModuleDescription module = RegisterNoOpSensorFactory({{{"", "", nullptr, {}}}}).at(0);
  ASSERT_OK_AND_ASSIGN(const auto sensor,
                       module.factory(rig.OpenClient("test"), module.description, SensorRig::Options(), std::nullopt));
  MultisensorCoordinator coordinator;
  rezaz_api::SensorPerFrameSettings settings;
  const auto collect = [&](uint32_t request) {
    return *coordinator.CollectSettings(rear, *sensor, request, /*synchronize=*/true, /*expected=*/2, settings);
  };

  coordinator.CancelRequest(front, 5);
  const std::shared_ptr<Fence> peer_settings = collect(5);
  ASSERT_NE(peer_settings, nullptr);
  coordinator.CancelRequest(front, 5);
  coordinator.ReleaseLatestRequest(front);
  EXPECT_FALSE(peer_settings->IsSignaled());
  coordinator.ReleaseLatestRequest(rear);
  EXPECT_TRUE(peer_settings->IsSignaled());
  coordinator.CancelRequest(rear, 6);
  EXPECT_EQ(collect(6), nullptr);
}

}  // namespace
}  // namespace rezaz
