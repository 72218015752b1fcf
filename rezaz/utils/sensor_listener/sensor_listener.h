// The base of every reader that gets a sensor's events from the sensor service's event queue. It connects, switches the
// sensor on and off and keeps the latest events; a subclass finds the sensor and gives the events a meaning.
// It must live in a shared pointer. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/android/services/sensors.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/utils/sensor_listener/environment_sensor_reader.h"

namespace rezaz {

struct QueuedSensorEvent {
  aidl::android::hardware::sensors::Event sensor_event;
  int64_t receive_time_ns = 0;  // boot clock
};

class SensorListener : public std::enable_shared_from_this<SensorListener> {
 public:
  using EventCallback = std::function<void(const QueuedSensorEvent&)>;

  virtual ~SensorListener() = default;

  // The first call connects. Both do nothing when the sensor is in that state, and leave it as it was when they fail.
  Status Enable();
  Status Disable();
  bool IsEnabled() const { return enabled_; }

  // Runs on a binder thread once the event is queued, and must not set a callback or disable the sensor. An empty one
  // removes it. Waits for a running callback; always OK.
  Status SetEventCallback(EventCallback callback);

  // How long each call to the service took the last time.
  std::string LatenciesToString() const;

 protected:
  // A capacity below 1 is raised to 1.
  SensorListener(int64_t queue_capacity, int32_t sampling_period_us,
                 std::optional<MinSchedulerPolicy> min_scheduler_policy);

  // Only from the event callback, for a sensor that switches itself off with each event.
  Status EnableAgain();

  virtual StatusOr<int32_t> GetSensorHandle() = 0;

  // Locks are taken in the order connection, callback, queue.
  Mutex queue_mutex_;
  std::deque<QueuedSensorEvent> event_queue_ ABSL_GUARDED_BY(queue_mutex_);  // oldest first

 private:
  class SensorEventQueueCallback;
  struct Latencies {
    Duration get_service_manager;
    Duration create_event_queue;
    Duration enable_sensor;
    Duration disable_sensor;
  };

  Status Connect() ABSL_EXCLUSIVE_LOCKS_REQUIRED(connection_mutex_);
  void OnEvent(const aidl::android::hardware::sensors::Event& event);

  const size_t queue_capacity_;
  const int32_t sampling_period_us_;
  const std::optional<MinSchedulerPolicy> min_scheduler_policy_;

  mutable Mutex connection_mutex_;  // also held to change enabled_ and while an event is handled
  std::shared_ptr<aidl::android::frameworks::sensorservice::IEventQueue> service_queue_
      ABSL_GUARDED_BY(connection_mutex_);
  int32_t sensor_handle_ ABSL_GUARDED_BY(connection_mutex_) = -1;
  Latencies latencies_ ABSL_GUARDED_BY(connection_mutex_);
  std::atomic<bool> enabled_ = false;

  Mutex callback_mutex_;  // also held while it runs
  EventCallback callback_ ABSL_GUARDED_BY(callback_mutex_);
};

}  // namespace rezaz
