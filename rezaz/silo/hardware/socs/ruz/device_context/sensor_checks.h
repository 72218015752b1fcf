// Whether the chip can take all that an image sensor sends.
#pragma once

#include <span>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

// InvalidArgument, with the sensor and the limit, where a session in one of the modes would lose its pictures, and
// where no mode fills the RAW pictures that applications are offered.
Status CheckSensorFitsChip(const SensorModuleInfo& module, Size pixel_array,
                           std::span<const rezaz_api::SensorMode> modes);

}  // namespace rezaz
