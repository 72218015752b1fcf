// Calls functions at the events of sensors, for as long as it lives. Filled while the device is set up.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "rezaz/drivers/sensors/multisensor_controller.h"

namespace rezaz {

class SensorEventSubscriptions {
 public:
  // `handle` is called with the owner and the event, and only while the owner lives.
  template <typename Owner>
  void Subscribe(MultiSensorController& sensors, const CameraId& camera, std::initializer_list<SensorEvent> events,
                 std::weak_ptr<Owner> owner, void (Owner::*handle)(SensorEvent)) {
    for (const SensorEvent event : events) {
      observers_.push_back(std::make_shared<Observer>([owner, handle, event] {
        if (const std::shared_ptr<Owner> alive = owner.lock()) std::invoke(handle, *alive, event);
      }));
      sensors.AttachObserver(camera, event, observers_.back());
    }
  }

 private:
  struct Observer : SensorEventObserver {
    explicit Observer(std::function<void()> function) : call(std::move(function)) {}
    void Notify() override { call(); }

    const std::function<void()> call;
  };

  std::vector<std::shared_ptr<SensorEventObserver>> observers_;
};

}  // namespace rezaz
