// What every requirement of the front end's roles and drivers begins with.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

struct ProcessingContextRequirements {
  bool power_up_only = false;  // the context only keeps the block powered; nothing else is read
  uint32_t binding_id = 0;     // the camera stream; a driver's contexts are shared by it
  std::optional<CameraId> camera_id;
  // Not read yet: a context starts without a mode, and UpdatePowerMode gives it its first.
  PowerMode power_mode = PowerMode::kStandby;
  rezaz_api::SensorModeInfo sensor_mode;
  std::function<void()> hang_notification_callback;  // may be empty; called on a driver's event thread
};

}  // namespace rezaz
