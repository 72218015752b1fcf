// Keeps the picture as it is when another lens of a logical camera takes over: the lenses that are not seen do as the
// one that is.
#pragma once

#include <cstdint>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/thread/mutex.h"

namespace rezaz::z3a {

// How a MulticamState begins, whose other members concern nobody here.
struct LensRoles {
  int32_t current_camera_fov = 0;
  uint32_t current_camera_id = 0;  // the lens that takes the frame
  uint32_t reserved = 0;
  int32_t lead_camera_fov = 0;
  uint32_t lead_camera_id = 0;           // the lens that the application sees
  uint32_t previous_lead_camera_id = 0;  // the lead of the request before
  uint32_t reserved_2 = 0;
  uint32_t logical_camera_id = 0;

  bool is_seen() const { return current_camera_id == lead_camera_id; }
};

// Nothing for a camera that works alone, which is seen.
inline std::optional<LensRoles> ReadLensRoles(const MulticamState* state) {
  if (state == nullptr) return std::nullopt;
  LensRoles roles;
  std::memcpy(&roles, static_cast<const void*>(state), sizeof(roles));
  return roles;
}

// One for each algorithm. `Findings` is what it has found out about the scene. Thread-safe.
template <typename Findings>
class LeadLens {
 public:
  // What the lens has found out that is seen through that camera; nothing when there is none.
  std::optional<Findings> Find(uint32_t logical_camera_id) const {
    const platform::MutexLock lock(mutex_);
    const auto latest = latest_.find(logical_camera_id);
    return latest != latest_.end() ? std::optional(latest->second.second) : std::nullopt;
  }

  // What another lens has found out that is seen, or was until now; nothing when there is none.
  std::optional<Findings> FindOther(const std::optional<LensRoles>& roles) const {
    if (!roles) return std::nullopt;
    const platform::MutexLock lock(mutex_);
    const auto latest = latest_.find(roles->logical_camera_id);
    if (latest == latest_.end() || latest->second.first == roles->current_camera_id) return std::nullopt;
    return latest->second.second;
  }

  // What a lens says that is not seen does not count.
  void Report(const std::optional<LensRoles>& roles, const Findings& findings) {
    if (!roles || !roles->is_seen()) return;
    const platform::MutexLock lock(mutex_);
    latest_.insert_or_assign(roles->logical_camera_id, std::pair(roles->current_camera_id, findings));
  }

  // For findings that change between frames.
  void Replace(uint32_t camera_id, const Findings& findings) {
    const platform::MutexLock lock(mutex_);
    for (auto& [logical_camera_id, latest] : latest_) {
      if (latest.first == camera_id) latest.second = findings;
    }
  }

  // For findings that end with the lens's session.
  void Forget(uint32_t camera_id) {
    const platform::MutexLock lock(mutex_);
    std::erase_if(latest_, [&](const auto& entry) { return entry.second.first == camera_id; });
  }

 private:
  mutable platform::Mutex mutex_;
  // By logical camera: the lens that is seen, and what it has found out.
  std::map<uint32_t, std::pair<uint32_t, Findings>> latest_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz::z3a
