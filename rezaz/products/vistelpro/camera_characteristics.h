// Builds the characteristics of the tablet's two cameras from what their sensor drivers, calibration and 3A
// algorithms say. The properties that shape them are read once in a process.

#pragma once

#include <memory>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/metadata/characteristics_3a.h"
#include "rezaz/metadata/white_balance_characteristics.h"
#include "rezaz/products/device_context_utils.h"

namespace rezaz {

// An exposure group must hold the data of a physical camera. `white_balance` may be empty.
std::unique_ptr<CameraCharacteristics> BuildRearCameraCharacteristics(
    const rezaz_api::SensorStaticProperties& sensor_properties, const Characteristics3A& characteristics_3a,
    WhiteBalanceEntries white_balance);
std::unique_ptr<CameraCharacteristics> BuildFrontCameraCharacteristics(
    const rezaz_api::SensorStaticProperties& sensor_properties, const Characteristics3A& characteristics_3a,
    WhiteBalanceEntries white_balance);

// Whether the tablet is built into a car.
bool IsCarProduct();

}  // namespace rezaz
