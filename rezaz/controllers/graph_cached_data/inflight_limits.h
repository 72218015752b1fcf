// How many requests may be in flight at once, as the nodes of one graph say. Belongs to the graph, so a cached one
// brings its limits along. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class InflightLimits {
 public:
  void LimitStream(int32_t stream_id, uint32_t limit) {
    const MutexLock lock(mutex_);
    streams_[stream_id] = limit;
  }
  void LimitFrontend(const CameraId& camera_id, uint32_t limit) {
    const MutexLock lock(mutex_);
    frontends_[camera_id] = limit;
  }

  // None: no node limits it.
  std::optional<uint32_t> FindForStream(int32_t stream_id) const {
    const MutexLock lock(mutex_);
    const auto limit = streams_.find(stream_id);
    return limit != streams_.end() ? std::optional(limit->second) : std::nullopt;
  }
  std::optional<uint32_t> FindForFrontend(const CameraId& camera_id) const {
    const MutexLock lock(mutex_);
    const auto limit = frontends_.find(camera_id);
    return limit != frontends_.end() ? std::optional(limit->second) : std::nullopt;
  }

 private:
  mutable Mutex mutex_;
  absl::flat_hash_map<int32_t, uint32_t> streams_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_map<CameraId, uint32_t> frontends_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
