// A camera's front end is shared by three nodes, each in a role of its own: camera interface, raw pre-processor and
// statistics. This is what the roles have in common.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

struct FrontEndRequirements {
  // Roles with the same number share one front end.
  uint32_t binding_id() const { return camera_id.GetVorivuCameraHalIdDeprecated(); }

  CameraId camera_id;
  rezaz_api::SensorModeInfo sensor_mode;
  PowerMode power_mode = PowerMode::kStandby;  // to start in; no hardware is taken before the role leaves standby
  BufferSecurity security = BufferSecurity::kNonSecure;
  uint32_t max_fps = 0;
  int32_t batch_size = 1;  // frames of a window
};

// The sensor frame that a window begins with.
struct SensorTarget {
  int64_t frame_count = 0;  // from 1, and again after a standby or a recovery
  Duration frame_duration;
  int64_t settings_time_ns = 0;  // boot clock: when the count was given out
};

class FrontEndRoleContext {
 public:
  virtual ~FrontEndRoleContext() = default;

  // The first role to leave standby takes the hardware for all, and the last to enter it gives it back; both may wait
  // for other cameras and for the sensor. `incomplete`: this window will not be programmed, so the sensor must not wait
  // for it.
  virtual Status UpdatePowerMode(PowerMode mode, int64_t frame_number, const PowerModeUpdateInfo& info,
                                 bool incomplete) = 0;
};

}  // namespace rezaz
