// The free-fall detector, which reports single events, as the motion-sensor controller sees it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "rezaz/api/status/status.h"

namespace rezaz {

struct OneShotSensorEvent {
  float value = 0;
  int64_t timestamp_ns = 0;     // the sensor service's
  int64_t receive_time_ns = 0;  // boot clock
};

// The sensor is armed for as long as its reader lives. Thread-safe.
class OneShotSensorReader {
 public:
  virtual ~OneShotSensorReader() = default;

  // Hears of every later event, in the order of the additions, on a binder thread. It must not add a listener.
  virtual void AddListener(std::function<void(const OneShotSensorEvent&)> listener) = 0;

  virtual std::optional<OneShotSensorEvent> GetLatestEvent() = 0;
};

// NotFound when the phone has no sensor whose name ends with "Free Fall", Internal when the service fails.
StatusOr<std::shared_ptr<OneShotSensorReader>> CreateBinderOneShotSensorReader();

}  // namespace rezaz
