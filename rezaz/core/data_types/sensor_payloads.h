// The small payloads by which the sensor node and the front end keep in step, and that tell it when the lens is at
// rest.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// The kernel fence at whose signal a sensor starts or stops, for a front end that uses no barrier for that.
struct SensorStreamFence {
  std::shared_ptr<Fence> fence;
  Fence* GetFence() const { return fence.get(); }
};

// The sensor frame that really got a request's settings; none: the one that they were aimed at.
struct SettingEffectiveFrameOverride {
  std::optional<int64_t> sensor_frame_count;
};

// From a front end that synchronises with the sensor's start in the kernel.
struct FeSensorSyncInfo {
  bool fe_sensor_sync = false;
};

// How long the lens or the aperture needs before a frame can be exposed.
struct LensSettlingDuration {
  Duration value;
};

}  // namespace rezaz
