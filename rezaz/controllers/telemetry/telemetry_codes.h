// The numbers under which the statistics service knows devices, commands and states.
#pragma once

#include <cstdint>

#include "rezaz/api/controllers/telemetry_controller.h"

namespace rezaz {

int32_t ToTelemetryDevice(const TelemetryDeviceId& device);  // fatal for a part that no camera module has
int32_t ToTelemetryCommand(uint32_t command);                // 0 for a command without a code

// A value out of range is logged and gives 0.
uint32_t ToTelemetryThrottlingSeverity(uint32_t severity);
uint32_t ToTelemetryCameraStage(uint32_t stage);

}  // namespace rezaz
