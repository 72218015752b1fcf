/*
 * Carries one set of hints from the ZIZ controller to the power controller. A missing provider or
 * a failed query ends the call early with OK, and the power controller is then not touched, so
 * hints it got before are not replaced.
 */
#include "rezaz/controllers/external_app_config/ziz_communication_utils.h"

#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/powerhal/powerhal_controller.h"
#include "rezaz/controllers/ziz_communication/ziz_communication_controller.h"

namespace rezaz {

Status UpdateExternalAppConfig(const DeviceContext& device_context, const CameraId& camera) {
  const auto provider = device_context.GetController<ZIZCommunicationController>();
  if (!provider.ok()) {
    LOG(INFO) << "ZIZCommunicationController not found.";
    return OkStatus();
  }
  StatusOr<AppConfigHintMap> hints = (*provider)->QueryExternalAppConfig(camera.GetVorivuCameraHalIdDeprecated());
  if (!hints.ok()) {
    LOG(WARNING) << "Failed to query external app config for camera id: " << CameraIdToString(camera)
                 << " with status: " << hints.status();
    return OkStatus();
  }
  // Looked up after the query, so a device that lacks both controllers gets OK and not this error.
  const auto power = device_context.GetController<PowerHalController>();
  if (!power.ok()) {
    const Status status = Annotate(power.status(), "Failed to get GenericPowerHalController.");
    LOG(WARNING) << status;
    return status;
  }
  (*power)->SetExternalAppHints(*std::move(hints));
  return OkStatus();
}

}  // namespace rezaz
