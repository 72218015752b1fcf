// Where the product's two camera modules keep their calibration in their EEPROMs.
#pragma once

#include "rezaz/api/camera/module_spec.h"

namespace rezaz {

struct CalibrationDataConfig;

// Of the rear or of the front module. It lives as long as the process.
const CalibrationDataConfig* GetVistelProCalibrationConfig(CameraPosition position);

}  // namespace rezaz
