// Finds out at start-up which cameras answer, and why the others do not. For the provider manager.
#pragma once

#include <cstdint>
#include <map>
#include <set>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/sensor/camera_sensor.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

using CameraStatusMap = std::map<CameraId, rezaz_api::CameraDeviceStatus>;

// Those behind logical cameras, and those that stand alone.
StatusOr<std::set<CameraId>> CollectPhysicalCameras(const ModelSpecificDataController& model_data);

// Powers each sensor up and down. A camera counts as not present when that fails, or when it has no sensor controller.
CameraStatusMap ProbeSensors(const DeviceContext& device_context, const std::set<CameraId>& cameras);

// One bit for each camera that is present, as factory tests read it.
uint32_t GetSensorProbeStatus(const CameraStatusMap& statuses);

// Tries the parts of the cameras that are not present one by one; logs the results and keeps them in a file.
void ProbePeripherals(const ModelSpecificDataController& model_data, Span<const SensorModuleInfo> modules,
                      const CameraStatusMap& statuses);

// Powers all stabilisers up, and then all down, so that they learn of the motion sensor that they share.
void InitializeOis(const DeviceContext& device_context, const std::set<CameraId>& cameras);

}  // namespace rezaz
