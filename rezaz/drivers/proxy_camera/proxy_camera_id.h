// How the cameras of other devices are named, and how they are announced.
#pragma once

#include <cstdint>
#include <functional>

#include "rezaz/api/sensor/camera_sensor.h"

namespace rezaz {

// The remote side's name of a camera, as a number.
using ProxyCameraId = uint32_t;

// Called on threads of the remote service, also after whoever asked for it has gone.
using DeviceStatusCallback = std::function<void(ProxyCameraId, rezaz_api::CameraDeviceStatus)>;

}  // namespace rezaz
