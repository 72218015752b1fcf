// The model data of the tablet: a rear and a front camera, each a single physical one.

#pragma once

#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/products/device_context_utils.h"

namespace rezaz {

class AutoExposureController;
class AutoFocusController;
class AutoWhiteBalanceController;

class VistelProModelSpecificDataController : public ModelSpecificDataControllerBase {
 public:
  // Keeps none of its arguments. Fatal without the properties of either sensor; any controller may be null or missing.
  VistelProModelSpecificDataController(
      const absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties>& sensor_properties,
      AutoExposureController* auto_exposure, AutoFocusController* auto_focus,
      AutoWhiteBalanceController* auto_white_balance, const CalibrationControllers& calibration);

 private:
  // Returns its identity; the cameras are numbered in the order in which they are added.
  CameraId AddCamera(std::unique_ptr<CameraCharacteristics> characteristics);
};

}  // namespace rezaz
