// Who wants to hear of which event of which camera's sensor. Thread-safe.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"

namespace rezaz {

class SensorObserverRegistry {
 public:
  void AttachObserver(const CameraId& camera, SensorEvent event, const std::shared_ptr<SensorEventObserver>& observer);

  // Takes back one attachment; waits for a notification that is under way.
  void DetachObserver(const CameraId& camera, SensorEvent event, const std::shared_ptr<SensorEventObserver>& observer);

  // On the caller's thread, in the order of attachment.
  void NotifyObservers(const CameraId& camera, SensorEvent event);

 private:
  struct ObserverList {
    Mutex mutex;  // held while they run
    std::vector<std::weak_ptr<SensorEventObserver>> observers ABSL_GUARDED_BY(mutex);
  };

  ObserverList* Find(const CameraId& camera, SensorEvent event);

  Mutex observers_mutex_;  // never held with that of a list
  // A list stays once it is made.
  absl::flat_hash_map<std::pair<CameraId, SensorEvent>, std::unique_ptr<ObserverList>> observers_
      ABSL_GUARDED_BY(observers_mutex_);
};

}  // namespace rezaz
