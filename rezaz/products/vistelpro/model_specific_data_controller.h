// The model data of the tablet: a rear and a front camera, each a single physical one.

#pragma once

#include "rezaz/products/common/product_model_data.h"

namespace rezaz {

class VistelProModelSpecificDataController : public SingleCamerasModelData {
 public:
  // Keeps none of its arguments. Fatal without the properties of either sensor; any controller may be null or missing.
  VistelProModelSpecificDataController(
      const absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties>& sensor_properties,
      AutoExposureController* auto_exposure, AutoFocusController* auto_focus,
      AutoWhiteBalanceController* auto_white_balance, const CalibrationControllers& calibration);
};

}  // namespace rezaz
