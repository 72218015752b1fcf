// Makes the drivers of a product's image sensors and ties them to their cameras, while the device context is built.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/drivers/sensors/module_descriptions.h"
#include "rezaz/products/device_context_utils.h"

namespace rezaz {

class AutoExposureController;
class ModelSpecificDataController;
class RealDeviceFactory;

using SensorDrivers = absl::flat_hash_map<CameraId, std::unique_ptr<SensorDriver>>;

struct SensorCreationOptions {
  std::optional<std::vector<SensorEvents>> sensor_events;  // one for each module
  SensorDriverOptions driver_options;                      // of every driver, but for its events
  std::optional<bool> isp_timestamp_default;               // absent: never, whatever the property says
};

// One driver for each module; null, with a warning, where the device does not open.
StatusOr<std::vector<std::unique_ptr<SensorDriver>>> CreateSensorDrivers(const RealDeviceFactory& device_opener,
                                                                         Span<const SensorModuleDescription> modules,
                                                                         const SensorCreationOptions& options,
                                                                         const CalibrationControllers& calibration);

// Moves the drivers out, except a second one for the same camera.
StatusOr<SensorDrivers> MapSensorDriversToCameraIds(const ModelSpecificDataController& model_data,
                                                    Span<const SensorModuleDescription> identifiers,
                                                    Span<std::unique_ptr<SensorDriver>> sensor_drivers);

// A driver whose module the exposure algorithm does not know keeps its own.
Status ApplyBaseIsoToSensorDrivers(AutoExposureController& auto_exposure, const SensorDrivers& drivers);

}  // namespace rezaz
