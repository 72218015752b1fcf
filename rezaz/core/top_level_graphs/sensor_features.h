// Whether a camera runs in its sensor's high-power modes, which are limited in size and frame rate.
#pragma once

#include <string_view>

#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/core/top_level_graphs/generic_subgraph_options.h"

namespace rezaz {

// For a sensor that supports the mode. `name` is for the log, which tells the rule that decided.
bool ShouldEnableSensorFeature(const GenericSubgraphOptions& options, Size min_required_size,
                               const rezaz_api::SensorModeSupport& feature, std::string_view name);

}  // namespace rezaz
