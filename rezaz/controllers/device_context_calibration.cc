/*
 * Answers whether camera modules are service replacements by asking the calibration controller of
 * each camera. A logical camera is first split into its physical ones through the model data, and
 * a single camera is asked about directly. Missing model data ends the process, whereas missing
 * calibration just counts as not replaced.
 */
#include "rezaz/controllers/device_context_calibration.h"

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"

namespace rezaz {

absl::flat_hash_map<CameraId, bool> GetReplacementModuleFlags(const CameraId& camera_id,
                                                              const DeviceContext* device_context) {
  const auto model_specific_data_controller = device_context->GetController<ModelSpecificDataController>();
  CHECK(model_specific_data_controller.ok()) << "failed to get ModelSpecificDataController from device_context.";
  const ModelSpecificDataController& model_data = **model_specific_data_controller;
  if (!model_data.IsLogicalCamera(camera_id)) return {{camera_id, IsReplacementModule(camera_id, device_context)}};

  const StatusOr<Span<const CameraId>> physical_camera_ids = model_data.GetPhysicalCameraIds(camera_id);
  CHECK(physical_camera_ids.ok()) << "Failure to GetPhysicalCameraIds: " << physical_camera_ids.status();
  absl::flat_hash_map<CameraId, bool> flags;
  // The logical camera itself gets no key: one made of cameras 2 and 3 yields exactly those two
  // flags.
  for (const CameraId& physical : *physical_camera_ids) flags[physical] = IsReplacementModule(physical, device_context);
  return flags;
}

bool IsReplacementModule(const CameraId& camera_id, const DeviceContext* device_context) {
  // This lookup falls back to a whole-device controller, which would then answer for each camera
  // that has none of its own.
  const auto calibration = device_context->GetController<CalibrationDataController>(camera_id);
  if (calibration.ok()) return (*calibration)->IsServiceReplacementModule();
  LOG(WARNING) << "Calibration data controller for camera id " << camera_id.GetVorivuCameraHalIdDeprecated()
               << " is not found";
  return false;
}

}  // namespace rezaz
