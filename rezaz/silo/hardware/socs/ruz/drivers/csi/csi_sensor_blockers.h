// Keeps each camera's sensor in step with the receiver: it must not start before its first batch is programmed, nor
// stop before its last one is stored. The blockers outlive contexts, since a sensor that may stop is at once kept from
// starting again. Thread-safe.
#pragma once

#include "absl/container/node_hash_map.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/sensor_blocker.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_routing.h"

namespace rezaz {

// All do nothing for a routing without a camera, and only warn of one without a barrier.
class CsiSensorBlockers {
 public:
  Status BlockStart(const CsiRouting& routing);
  Status BlockStop(const CsiRouting& routing);
  void AllowStart(const CsiRouting& routing);
  void AllowStop(const CsiRouting& routing);

 private:
  struct Blockers {
    SensorBlocker start;
    SensorBlocker stop;
  };
  Blockers& Of(const CameraId& camera);

  Mutex mutex_;
  absl::node_hash_map<CameraId, Blockers> cameras_ ABSL_GUARDED_BY(mutex_);  // entries stay
};

}  // namespace rezaz
