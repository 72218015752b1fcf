/*
 * Adds controllers to one device context step by step and checks what the update returns at each
 * stage: OK with none, an error with the provider alone, and OK with both. At the end a request
 * shows by its boost that the use case has arrived.
 */
#include "rezaz/controllers/external_app_config/ziz_communication_utils.h"

#include "platform/android/services/simulated_config_provider.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/powerhal/generic_powerhal_controller.h"
#include "rezaz/controllers/ziz_communication/rezaz_config.pb.h"
#include "rezaz/controllers/ziz_communication/ziz_communication_controller_impl.h"

namespace rezaz {
namespace {

TEST(UpdateExternalAppConfig, TheApplicationsUseCaseReachesThePowerController) {
  platform::ResetServices();
  const CameraId camera(nullptr, 1, 1);
  DeviceContext context;
  EXPECT_OK(UpdateExternalAppConfig(context, camera));
  context.AddController<ZIZCommunicationController>(
      std::make_shared<ZIZCommunicationControllerImpl>(ZIZCommunicationControllerImpl::CameraMap{{1, {}}}, true));
  // The query must succeed here although no answer was set, since a failed one would return OK
  // before the power controller is missed.
  EXPECT_THAT(UpdateExternalAppConfig(context, camera), StatusIs(StatusCode::kNotFound));
  const auto power =
      std::make_shared<GenericPowerHalController>(std::make_shared<CameraPowerHalImpl>(), nullptr, false);
  context.AddController<PowerHalController>(power);

  rezaz_config::RezazConfig config;
  config.add_camera_flags()->set_logical_camera_id("1");
  auto& lens = *config.mutable_camera_flags(0)->add_lens_flags();
  lens.set_lens(rezaz_config::LENS_WIDE);
  lens.set_use_case(3);
  platform::GetSimulatedConfigProvider()->SetAnswer("1", config.SerializeAsString());
  EXPECT_OK(UpdateExternalAppConfig(context, camera));
  // An answer that cannot be used is no error either. The boost is checked after it, so the hints
  // of the first answer have to outlast it.
  platform::GetSimulatedConfigProvider()->SetAnswer("1", "\xFF");
  EXPECT_OK(UpdateExternalAppConfig(context, camera));
  power->OnRequest({.camera_id = &camera});
  EXPECT_TRUE(power->IsBoostActive(BoostMode::kCpuPerformance));
}

}  // namespace
}  // namespace rezaz
