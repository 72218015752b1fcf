// What follows for a sensor node from the mode that its sensor has chosen.
#pragma once

#include <string_view>

#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/core/sensor/sensor_node_config.h"
#include "rezaz/drivers/sensors/sensor_open_requirements.h"

namespace rezaz {

// Fatal, in the node's name, when the graph was built for other images than the mode gives.
void CheckModeFitsGraph(std::string_view name, const rezaz_api::SensorModeInfo& mode,
                        const SensorOpenRequirements& requirements, const SensorNodeConfig& config);

// What the mode reads of the active array; of the maximum-resolution one where its image is larger than the other.
NormalizedCrop GetSensorCrop(const rezaz_api::SensorModeInfo& mode);

}  // namespace rezaz
