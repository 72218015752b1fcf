/*
 * Picks the driver behind the remote camera controller: none, the real one or a fake, by a general
 * switch first and a debug property second.
 */
#include "rezaz/controllers/proxy_camera/make_proxy_camera_controller.h"

#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/proxy_camera/fake_proxy_camera_driver.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_driver_impl.h"

namespace rezaz {
namespace {

constexpr Property<std::string> kMode{
    "persist.vendor.camera.debug.glimwick_mode", "enabled",
    "remote cameras: enabled, fake (one with black pictures, whose GlimwickCameraId is 100), or anything else: none"};

}  // namespace

StatusOr<std::shared_ptr<ProxyCameraController>> MakeProxyCameraController(
    const ModelSpecificDataController& model_data) {
  if (!AreProxyCamerasEnabled()) return nullptr;
  const std::string mode = kMode.Get();
  if (mode == "enabled") return std::make_shared<ProxyCameraController>(std::make_shared<ProxyCameraDriverImpl>());
  if (mode != "fake") return nullptr;
  // Only the fake needs a local camera, whose characteristics it copies its looks from. If there
  // is none, the caller gets an error and not the null that means "switched off". The real driver
  // is made without this lookup.
  ASSIGN_OR_RETURN(const CameraId camera, model_data.GetCameraIdFromModuleSpec({}));
  ASSIGN_OR_RETURN(auto driver, FakeProxyCameraDriver::Make(*camera.GetCameraCharacteristics()));
  return std::make_shared<ProxyCameraController>(std::move(driver));
}

}  // namespace rezaz
