// Computes how two sensors get in step and stay so, and tells their drivers. Each function is for one request, of which
// both cameras have their settings.
#pragma once

#include <cstdint>

#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

struct SyncedSensor {
  SensorDriver& driver;
  Duration exposure_time;  // of the request
};

// Neither streams: the quicker one is delayed, so that the first frames start together.
void AlignJointStart(const SyncedSensor& lead, const SyncedSensor& follower);

// One streams: the other is delayed until its frame of that request. If that is too soon, a running follower is pushed
// back.
void AlignLateStart(uint32_t request_id, const SyncedSensor& lead, const SyncedSensor& follower);

// Both have had a frame start: pushes back the one whose frame of that request would come first, and returns by how
// much. `frame_time` may be zero.
Duration CorrectDrift(uint32_t request_id, SensorDriver& lead, SensorDriver& follower, Duration frame_time);

}  // namespace rezaz
