#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_sensor_blockers.h"

namespace rezaz {

CsiSensorBlockers::Blockers& CsiSensorBlockers::Of(const CameraId& camera) {
  const MutexLock lock(mutex_);
  return cameras_[camera];
}

Status CsiSensorBlockers::BlockStart(const CsiRouting& routing) {
  if (!routing.camera_id) return OkStatus();
  if (routing.sensor_start_barrier == nullptr) {
    LOG(WARNING) << "Sensor start barrier is null: first sensor frame may be missed in CSI";
    return OkStatus();
  }
  return Of(*routing.camera_id)
      .start.Acquire(*routing.sensor_start_barrier, *routing.camera_id,
                     "CsiBlockCam" + routing.GetCameraText() + "ToStart");
}

Status CsiSensorBlockers::BlockStop(const CsiRouting& routing) {
  if (!routing.camera_id) return OkStatus();
  if (routing.sensor_stop_barrier == nullptr) {
    LOG(WARNING) << "Sensor stop barrier is null: sensor may stop before  pending processing complete.";
    return OkStatus();
  }
  return Of(*routing.camera_id)
      .stop.Acquire(*routing.sensor_stop_barrier, *routing.camera_id,
                    "CsiBlockCam" + routing.GetCameraText() + "ToStop");
}

void CsiSensorBlockers::AllowStart(const CsiRouting& routing) {
  if (routing.camera_id) Of(*routing.camera_id).start.Release();
}

void CsiSensorBlockers::AllowStop(const CsiRouting& routing) {
  if (!routing.camera_id || !Of(*routing.camera_id).stop.Release()) return;
  if (const Status status = BlockStart(routing); !status.ok())
    LOG(WARNING) << "Failed to acquire sensor start blocker: " << status;
}

}  // namespace rezaz
