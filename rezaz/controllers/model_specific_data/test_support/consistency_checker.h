// Reads what a camera publishes as the framework would, and tells where it contradicts itself. Each function returns
// one line for every fault.
//
//   EXPECT_THAT(FindInconsistencies(*model_data), IsEmpty());

#pragma once

#include <string>
#include <vector>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"

namespace rezaz {

// The two checks below for every camera that the framework sees, with all six templates.
std::vector<std::string> FindInconsistencies(const ModelSpecificDataController& model_data);

// Every listed key is present, but for those of a feature that the camera does not claim; every platform tag that is
// present is listed; the geometry and ranges are sound; every stream fits the sensor and has its durations.
std::vector<std::string> FindCharacteristicsInconsistencies(const CameraMetadata& characteristics);

// The request holds only listed keys, and only values that the characteristics offer.
std::vector<std::string> FindRequestInconsistencies(const CameraMetadata& request,
                                                    const CameraMetadata& characteristics);

}  // namespace rezaz
