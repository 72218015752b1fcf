// The shading that each camera had last. It serves the frames for which none is computed, and a camera that is opened
// again within a minute with the same view. Thread-safe.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"

namespace rezaz {

class DavadControllerCache {
 public:
  // `crop`: the part of the camera's image that the tables span.
  void Put(const std::string& camera_name, Time now, const RegionOfInterest& crop,
           std::shared_ptr<const IspLscTuningBlock> lsc_tuning) {
    MutexLock lock(mutex_);
    states_[camera_name] = {now, crop, std::move(lsc_tuning)};
  }

  // Null when there is none for this crop, or it has not been used for too long. Without a crop, any will do.
  // What is found counts as used now.
  std::shared_ptr<const IspLscTuningBlock> GetFresh(const std::string& camera_name, Time now,
                                                    const RegionOfInterest* crop) {
    MutexLock lock(mutex_);
    const auto found = states_.find(camera_name);
    if (found == states_.end() || now - found->second.timestamp > kMaxAge) return nullptr;
    if (crop != nullptr && found->second.crop != *crop) return nullptr;
    found->second.timestamp = now;
    return found->second.lsc_tuning;
  }

 private:
  static constexpr Duration kMaxAge = Seconds(60);

  struct DavadControllerState {
    Time timestamp;
    RegionOfInterest crop;
    std::shared_ptr<const IspLscTuningBlock> lsc_tuning;
  };

  Mutex mutex_;
  absl::flat_hash_map<std::string, DavadControllerState> states_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
