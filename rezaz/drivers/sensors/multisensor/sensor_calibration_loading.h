// Picks from a module's factory calibration what is written into the sensor itself.
#pragma once

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

// What is missing or empty is left out.
CalibrationData GatherSensorCalibration(const CameraId& camera, const rezaz_api::SensorModeInfo& mode,
                                        const CalibrationDataController& calibration);

}  // namespace rezaz
