/*
 * Records which internal cameras stand for a physical camera on a stream, and answers in both
 * directions by walking the table under the mutex.
 */
#include "rezaz/core/data_types/internal_camera_mapper.h"

#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

// The text in `what` must end with a space, as StrCat puts none before the camera id.
Status NotFound(std::string_view what, const CameraId& camera_id, std::optional<int32_t> stream_id) {
  return NotFoundError(StrCat(what, CameraIdToString(camera_id),
                              stream_id.has_value() ? StrCat(" with stream id ", *stream_id) : " without stream id."));
}

}  // namespace

void InternalCameraMapper::Add(const CameraId& physical_camera_id, int32_t stream_id,
                               const CameraId& internal_camera_id) {
  MutexLock lock(mutex_);
  // The first call for a pair creates its set; repeating a call changes nothing.
  internal_cameras_[{physical_camera_id, stream_id}].insert(internal_camera_id);
}

StatusOr<CameraId> InternalCameraMapper::InternalToPhysicalCameraId(const CameraId& internal_camera_id,
                                                                    std::optional<int32_t> stream_id) const {
  MutexLock lock(mutex_);
  for (const auto& [key, cameras] : internal_cameras_) {
    // Without a stream the key is compared with itself, so every stream matches. The map has no
    // fixed order, so any of several matches may answer.
    if (cameras.contains(internal_camera_id) && key.second == stream_id.value_or(key.second)) return key.first;
  }
  return NotFound("physical camera id not found for internal camera id ", internal_camera_id, stream_id);
}

StatusOr<absl::flat_hash_set<CameraId>> InternalCameraMapper::PhysicalToInternalCameraIds(
    const CameraId& physical_camera_id, std::optional<int32_t> stream_id) const {
  MutexLock lock(mutex_);
  for (const auto& [key, cameras] : internal_cameras_) {
    // Returns a copy of one stream's set, not the union over all streams.
    if (key.first == physical_camera_id && key.second == stream_id.value_or(key.second)) return cameras;
  }
  return NotFound("internal camera ids not found for physical camera id ", physical_camera_id, stream_id);
}

}  // namespace rezaz
