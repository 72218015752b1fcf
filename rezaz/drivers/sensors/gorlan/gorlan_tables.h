// The modes, registers and limits of the Gorlan sensor.
#pragma once

#include "rezaz/drivers/sensors/common/sensor_product.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

// The module's variant decides on the mode list and the longest exposure.
SensorTables MakeGorlanTables(const SensorModuleInfo& module);

}  // namespace rezaz
