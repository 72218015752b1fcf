// What the rest of the camera knows of the one product that its library is built for. The provider manager asks once.
// A library for another product links its own definitions before this folder's.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

// With every driver and controller; the chip revision has been read. FailedPrecondition on another device.
StatusOr<std::unique_ptr<DeviceContext>> CreateDeviceContext(std::string_view device_name);

std::vector<SensorModuleInfo> GetProductSensorDescriptions();

}  // namespace rezaz
