// Which internal cameras stand for a physical camera in a session, per stream. The session manager asks it and offers
// it to the multi-camera controller to fill. No controller of this program does, so both look-ups answer NotFound.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Thread-safe.
class InternalCameraMapper {
 public:
  void Add(const CameraId& physical_camera_id, int32_t stream_id, const CameraId& internal_camera_id);

  // Without a stream, any one stream answers. NotFound: callers go on with the camera that they have.
  StatusOr<CameraId> InternalToPhysicalCameraId(const CameraId& internal_camera_id,
                                                std::optional<int32_t> stream_id) const;
  StatusOr<absl::flat_hash_set<CameraId>> PhysicalToInternalCameraIds(const CameraId& physical_camera_id,
                                                                      std::optional<int32_t> stream_id) const;

 private:
  mutable Mutex mutex_;
  absl::flat_hash_map<std::pair<CameraId, int32_t>, absl::flat_hash_set<CameraId>> internal_cameras_
      ABSL_GUARDED_BY(mutex_);
};

// The same class, as sessions and controllers call it.
using InternalCameraIdMap = InternalCameraMapper;

}  // namespace rezaz
