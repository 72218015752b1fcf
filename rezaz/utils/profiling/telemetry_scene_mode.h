#pragma once

#include <cstdint>

namespace rezaz {

// The code under which telemetry and performance reports know a camera mode. An unknown mode is logged and gives 0.
uint32_t ToTelemetrySceneMode(uint32_t camera_mode);

}  // namespace rezaz
