#pragma once

#include <atomic>
#include <cstdint>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// The cameras that take part in one request.
struct MulticamInfo {
  uint32_t request_id = 0;
  CameraId leader;
  absl::flat_hash_set<CameraId> followers;
  absl::flat_hash_set<CameraId> others;  // neither leader nor follower
};

// Tells the node instance sequencers of a graph which cameras each request involves. Thread-safe.
class MulticamInfoHub {
 public:
  class Subscriber {
   public:
    virtual ~Subscriber() = default;
    virtual void OnMulticamInfo(const MulticamInfo& info) = 0;
  };

  ~MulticamInfoHub();

  void AddSubscriber(Subscriber* subscriber);       // not owned
  Status RemoveSubscriber(Subscriber* subscriber);  // InvalidArgument when it is none
  bool HasSubscribers() const { return subscriber_count_ > 0; }
  void Publish(const MulticamInfo& info);  // to every subscriber, on the calling thread

 private:
  Mutex mutex_;
  absl::flat_hash_set<Subscriber*> subscribers_ ABSL_GUARDED_BY(mutex_);
  std::atomic<int32_t> subscriber_count_ = 0;
};

}  // namespace rezaz
