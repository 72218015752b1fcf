/*
 * Keeps one list of weak references for each pair of camera and event, and calls those still alive
 * when the event comes. One mutex covers the map and each list has its own, so a slow observer
 * holds up only its own list. Lists are made at the first attachment and not erased, which is why
 * Find can hand out a plain pointer after letting go of the map's mutex.
 */
#include "rezaz/drivers/sensors/multisensor/sensor_observer_registry.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {

SensorObserverRegistry::ObserverList* SensorObserverRegistry::Find(const CameraId& camera, SensorEvent event) {
  MutexLock lock(observers_mutex_);
  const auto list = observers_.find(std::pair(camera, event));
  return list != observers_.end() ? list->second.get() : nullptr;
}

void SensorObserverRegistry::AttachObserver(const CameraId& camera, SensorEvent event,
                                            const std::shared_ptr<SensorEventObserver>& observer) {
  CHECK(observer != nullptr);
  {
    MutexLock lock(observers_mutex_);
    observers_.try_emplace({camera, event}, std::make_unique<ObserverList>());
  }
  ObserverList& list = *Find(camera, event);
  MutexLock lock(list.mutex);
  list.observers.push_back(observer);
}

void SensorObserverRegistry::DetachObserver(const CameraId& camera, SensorEvent event,
                                            const std::shared_ptr<SensorEventObserver>& observer) {
  CHECK(observer != nullptr);
  const uint32_t number = camera.GetVorivuCameraHalIdDeprecated();
  ObserverList* const list = Find(camera, event);
  if (list == nullptr) {
    LOG(WARNING) << "Failed to find attached observers with camera_id: " << number << " event: " << EnumToValue(event);
    return;
  }
  MutexLock lock(list->mutex);
  // Expired entries lock to null and so cannot match, as `observer` is not null; they stay in the
  // list.
  const auto entry = std::ranges::find(list->observers, observer, &std::weak_ptr<SensorEventObserver>::lock);
  if (entry == list->observers.end()) {
    LOG(WARNING) << "Failed to find attached observer with camera_id: " << number << " event: " << EnumToValue(event);
    return;
  }
  // An observer that was attached twice keeps its second entry.
  list->observers.erase(entry);
}

void SensorObserverRegistry::NotifyObservers(const CameraId& camera, SensorEvent event) {
  ObserverList* const list = Find(camera, event);
  if (list == nullptr) return;
  // Notify() must not attach or detach for the same camera and event, as both need this mutex.
  MutexLock lock(list->mutex);
  for (const std::weak_ptr<SensorEventObserver>& entry : list->observers) {
    if (const std::shared_ptr<SensorEventObserver> observer = entry.lock()) observer->Notify();
  }
}

}  // namespace rezaz
