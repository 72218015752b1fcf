// Reads what a camera publishes as the framework would, and tells where it contradicts itself. Each function returns
// one line for every fault.
//
//   EXPECT_THAT(FindInconsistencies(*model_data, sensors), IsEmpty());

#pragma once

#include <string>
#include <vector>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"

namespace rezaz {

// The checks below for every camera that the framework sees, with all six templates. That of the sensors is left out
// for null, and for a camera whose sensor is missing.
std::vector<std::string> FindInconsistencies(const ModelSpecificDataController& model_data,
                                             const MultiSensorController* sensors = nullptr);

// Every listed key is present, but for those of a feature that the camera does not claim; every platform tag that is
// present is listed; the geometry and ranges are sound; every stream fits the sensor and has its durations.
std::vector<std::string> FindCharacteristicsInconsistencies(const CameraMetadata& characteristics);

// Some mode of the sensor is as fast as each frame rate and each stream that is offered, and there are processed
// pictures of the sensor's own size.
std::vector<std::string> FindSensorInconsistencies(const CameraMetadata& characteristics,
                                                   const rezaz_api::SensorStaticProperties& sensor);

// The request holds only listed keys, and only values that the characteristics offer.
std::vector<std::string> FindRequestInconsistencies(const CameraMetadata& request,
                                                    const CameraMetadata& characteristics);

}  // namespace rezaz
