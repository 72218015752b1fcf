#include "rezaz/core/top_level_graphs/camera_parking.h"

#include <optional>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"

namespace rezaz {
namespace {

std::optional<CameraId> FindRealCamera(const CameraId& camera, const ModelSpecificDataController& model_data) {
  const StatusOr<CameraId> real = model_data.GetCameraIdFromModuleSpec(camera.GetModuleSpec().RealCounterpart());
  if (real.ok()) return *real;
  LOG(WARNING) << "Failed to get the corresponding real camera ID " << camera.GetVorivuCameraHalIdDeprecated() << ", "
               << real.status();
  return std::nullopt;
}

Status Park(const CameraId& camera, const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(const auto sensors, device_context.GetController<MultiSensorController>(camera));
  sensors->Close(camera);
  if (const auto lens = device_context.GetController<ActuatorController>(camera); lens.ok()) {
    RETURN_IF_ERROR((*lens)->PowerDownIfIdle());
  }
  if (const auto ois = device_context.GetController<OisController>(camera); ois.ok()) {
    RETURN_IF_ERROR((*ois)->PowerDownIfIdle());
  }
  return OkStatus();
}

}  // namespace

Status ParkUnusedCameras(const CameraId& opened, const std::set<CameraId>& configured,
                         const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(const auto model_data, device_context.GetController<ModelSpecificDataController>());
  const StatusOr<Span<const CameraId>> physical_cameras = model_data->GetPhysicalCameraIds(opened);
  if (!physical_cameras.ok()) return OkStatus();

  std::set<CameraId> used;
  for (const CameraId& camera : configured) {
    if (const std::optional<CameraId> real = FindRealCamera(camera, *model_data)) used.insert(*real);
  }
  for (const CameraId& camera : *physical_cameras) {
    if (const auto lens = device_context.GetController<ActuatorController>(camera); lens.ok()) {
      (*lens)->SetSensorStreamOnDelay(camera, configured);
    }
    const std::optional<CameraId> real = FindRealCamera(camera, *model_data);
    if (real.has_value() && !used.contains(*real)) RETURN_IF_ERROR(Park(camera, device_context));
  }
  return OkStatus();
}

}  // namespace rezaz
