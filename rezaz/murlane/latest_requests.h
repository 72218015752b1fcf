// One object for each of the latest requests, by which the cameras of a logical camera meet: whoever comes first makes
// it, and one that is forgotten lives on with those who hold it.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <map>
#include <memory>
#include <utility>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Thread-safe.
template <typename T>
class LatestRequests {
 public:
  using Objects = std::map<uint32_t, std::shared_ptr<T>>;  // by request

  std::shared_ptr<T> FindOrMake(uint32_t request_id) {
    const MutexLock lock(mutex_);
    std::erase_if(objects_, [request_id](const auto& entry) {
      return std::abs(static_cast<int32_t>(request_id - entry.first)) >= kMaxAge;
    });
    std::shared_ptr<T>& object = objects_[request_id];
    if (object == nullptr) object = std::make_shared<T>();
    return object;
  }

  void Forget(uint32_t request_id) {
    const MutexLock lock(mutex_);
    objects_.erase(request_id);
  }

  // Forgets all.
  Objects TakeAll() {
    const MutexLock lock(mutex_);
    return std::exchange(objects_, {});
  }

 private:
  // After so many requests nobody comes any more for an older one, whose images are let go.
  static constexpr int32_t kMaxAge = 16;

  Mutex mutex_;
  Objects objects_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
