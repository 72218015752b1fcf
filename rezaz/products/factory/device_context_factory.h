// Makes the device context of the one product that this library is built for. The provider manager asks once.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/api/status/status.h"
#include "rezaz/products/vistelpro/vistelpro_device_context.h"

#ifndef REZAZ_DEVICE_CONTEXT_CLASS
#define REZAZ_DEVICE_CONTEXT_CLASS VistelProDeviceContext
#endif

namespace rezaz {

// With every driver and controller; the chip revision has been read. FailedPrecondition on another device.
StatusOr<std::unique_ptr<DeviceContext>> CreateDeviceContext(std::string_view device_name);

}  // namespace rezaz
