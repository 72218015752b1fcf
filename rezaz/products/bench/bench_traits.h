// What the bench's cameras publish of themselves.
#pragma once

#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/products/common/camera_traits.h"

namespace rezaz::bench {

CameraTraits PhysicalTraits(const Module& module, const rezaz_api::SensorStaticProperties& sensor);

// The wide's, with the zoom of all rear cameras and the keys of a logical one, as far as the other lenses keep up.
CameraTraits LogicalRearTraits(const rezaz_api::SensorStaticProperties& wide_sensor,
                               std::vector<rezaz_api::SensorStaticProperties> other_sensors);

}  // namespace rezaz::bench
