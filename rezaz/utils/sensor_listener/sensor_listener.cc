/*
 * Carries a sensor's events from the service to a queue and an optional callback. The first
 * Enable() runs Connect(), which asks the subclass for the handle and creates an event queue at
 * the service; that queue outlives Disable() and is used again. The service then calls
 * SensorEventQueueCallback, which passes events to OnEvent() while the listener exists. The
 * connection lock covers switching on, switching off and the whole handling of an event, so no
 * other thread can switch the sensor in the middle of one.
 */
#include "rezaz/utils/sensor_listener/sensor_listener.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"
#include "rezaz/utils/sensor_listener/timed.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::sensorservice::BnEventQueueCallback;
using aidl::android::frameworks::sensorservice::IEventQueue;
using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorType;

}  // namespace

// The service may keep this after the listener has gone; late events are then dropped.
class SensorListener::SensorEventQueueCallback : public BnEventQueueCallback {
 public:
  explicit SensorEventQueueCallback(std::weak_ptr<SensorListener> listener) : sensor_listener_(std::move(listener)) {
    // Fails unless a shared pointer already owns the listener, which rules out connecting from a
    // constructor.
    CHECK(sensor_listener_.lock() != nullptr);
  }

  ndk::ScopedAStatus onEvent(const Event& event) override {
    // The locked pointer keeps the listener alive until the event is handled.
    if (const auto listener = sensor_listener_.lock()) listener->OnEvent(event);
    return ndk::ScopedAStatus::ok();
  }

 private:
  const std::weak_ptr<SensorListener> sensor_listener_;
};

// At a capacity of 0 OnEvent would pop from an empty queue, hence the minimum of 1.
SensorListener::SensorListener(int64_t queue_capacity, int32_t sampling_period_us,
                               std::optional<MinSchedulerPolicy> min_scheduler_policy)
    : queue_capacity_(std::max<int64_t>(queue_capacity, 1)),
      sampling_period_us_(sampling_period_us),
      min_scheduler_policy_(min_scheduler_policy) {}

Status SensorListener::Enable() {
  if (enabled_) return OkStatus();  // also from within an event callback, which holds the lock
  MutexLock lock(connection_mutex_);
  // Stays null when connecting fails, so the next call starts afresh. If just the switching on
  // failed, the next call keeps the queue and tries that again.
  if (service_queue_ == nullptr) {
    RETURN_IF_ERROR(Connect());
  }
  return EnableAgain();
}

Status SensorListener::EnableAgain() {
  connection_mutex_.AssertHeld();  // OnEvent has taken it
  // Holds copies instead of `this`, so the call depends on nothing of the listener should it run
  // on past the limit.
  const auto enable = [queue = service_queue_, handle = sensor_handle_, period = sampling_period_us_] {
    return ToStatus(queue->enableSensor(handle, period, /*maxBatchReportLatencyUs=*/0));
  };
  RETURN_IF_ERROR(Timed(&latencies_.enable_sensor, [&] {
    return SensorServiceProcess()->Ask(enable, kSensorServiceLimit);
  })) << "Failed to enable sensor";
  enabled_ = true;
  return OkStatus();
}

Status SensorListener::Connect() {
  ASSIGN_OR_RETURN(sensor_handle_, GetSensorHandle());
  if (sensor_handle_ < 0) return InternalErrorBuilder() << "Invalid handle value: " << sensor_handle_;
  const auto manager = Timed(&latencies_.get_service_manager, [] { return ConnectToSensorManager(""); });
  if (manager == nullptr) return InternalError("Failed to get service from Sensor Manager");

  const auto callback = ndk::SharedRefBase::make<SensorEventQueueCallback>(weak_from_this());
  if (min_scheduler_policy_) {
    const auto [policy, priority] = *min_scheduler_policy_;
    LOG(INFO) << "Set min scheduler policy, policy: " << policy << ", priority: " << priority;
    // Has to happen before createEventQueue hands the binder to another process.
    AIBinder_setMinSchedulerPolicy(callback->asBinder().get(), policy, priority);
  }
  ASSIGN_OR_RETURN(service_queue_,
                   Timed(&latencies_.create_event_queue,
                         [&] {
                           return AskSensorService<std::shared_ptr<IEventQueue>>(
                               [=](auto* queue) { return manager->createEventQueue(callback, queue); });
                         }),
                   "Failed to create event queue");
  return service_queue_ != nullptr ? OkStatus() : InternalError("Failed to get event queue");
}

Status SensorListener::Disable() {
  MutexLock lock(connection_mutex_);
  if (!enabled_) return OkStatus();
  const auto disable = [queue = service_queue_, handle = sensor_handle_] {
    return ToStatus(queue->disableSensor(handle));
  };
  RETURN_IF_ERROR(Timed(&latencies_.disable_sensor, [&] {
    return SensorServiceProcess()->Tell(disable, Peer::kLimit, kSensorServiceLimit);
  })) << "Failed to disable sensor";
  // Not reached on failure: the sensor still counts as on, and Disable() can be tried again.
  enabled_ = false;
  return OkStatus();
}

Status SensorListener::SetEventCallback(EventCallback callback) {
  MutexLock lock(callback_mutex_);
  // Swapping leaves the old callback in the parameter, which is destroyed after the lock is
  // released, so the destructors of what it captured don't run under the lock.
  callback_.swap(callback);
  return OkStatus();
}

std::string SensorListener::LatenciesToString() const {
  MutexLock lock(connection_mutex_);
  const std::string text = StrCat("{get_service_manager = ", FormatDuration(latencies_.get_service_manager),
                                  ", create_event_queue = ", FormatDuration(latencies_.create_event_queue),
                                  ", enable_sensor = ", FormatDuration(latencies_.enable_sensor),
                                  ", disable_sensor = ", FormatDuration(latencies_.disable_sensor), "}");
  return BuildRezazDebugStr("SensorListener", {{"sensor_hal_latencies", text}});
}

void SensorListener::OnEvent(const Event& event) {
  MutexLock connection_lock(connection_mutex_);
  // Additional info comes with the sensor's own handle but is no reading.
  if (event.sensorHandle != sensor_handle_ || event.sensorType == SensorType::ADDITIONAL_INFO) return;
  const QueuedSensorEvent queued = {event, GetCurrentBootTimeNanos()};
  {
    // Released before the callback runs, so that the callback can read the queue.
    MutexLock lock(queue_mutex_);
    if (event_queue_.size() == queue_capacity_) event_queue_.pop_front();
    event_queue_.push_back(queued);
  }
  MutexLock lock(callback_mutex_);
  if (callback_) callback_(queued);
}

}  // namespace rezaz
