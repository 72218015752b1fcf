#include "rezaz/utils/sensor_listener/sensor_listener.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/utils/sensor_listener/timed.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::sensorservice::BnEventQueueCallback;
using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorType;

}  // namespace

// The service may keep this after the listener has gone; late events are then dropped.
class SensorListener::SensorEventQueueCallback : public BnEventQueueCallback {
 public:
  explicit SensorEventQueueCallback(std::weak_ptr<SensorListener> listener) : sensor_listener_(std::move(listener)) {
    CHECK(sensor_listener_.lock() != nullptr);
  }

  ndk::ScopedAStatus onEvent(const Event& event) override {
    if (const auto listener = sensor_listener_.lock()) listener->OnEvent(event);
    return ndk::ScopedAStatus::ok();
  }

 private:
  const std::weak_ptr<SensorListener> sensor_listener_;
};

SensorListener::SensorListener(int64_t queue_capacity, int32_t sampling_period_us,
                               std::optional<MinSchedulerPolicy> min_scheduler_policy)
    : queue_capacity_(std::max<int64_t>(queue_capacity, 1)),
      sampling_period_us_(sampling_period_us),
      min_scheduler_policy_(min_scheduler_policy) {}

std::shared_ptr<SensorListener::ISensorManager> SensorListener::ConnectToSensorManager(std::string_view user) {
  if (!ABinderProcess_isThreadPoolStarted()) {
    // Without a binder thread no event would ever arrive.
    std::thread(ABinderProcess_joinThreadPool).detach();
    LOG_EVERY_N_SEC(ERROR, 1) << user << (user.empty() ? "" : " ")
                              << "The user of sensorservice did not start a threadpool.";
  }
  const std::string instance = StrCat(ISensorManager::descriptor, "/default");
  return ISensorManager::fromBinder(ndk::SpAIBinder(AServiceManager_waitForService(instance.c_str())));
}

Status SensorListener::Enable() {
  if (enabled_) return OkStatus();  // also from within an event callback, which holds the lock
  MutexLock lock(connection_mutex_);
  if (service_queue_ == nullptr) {
    RETURN_IF_ERROR(Connect());
  }
  return EnableAgain();
}

Status SensorListener::EnableAgain() {
  connection_mutex_.AssertHeld();  // OnEvent has taken it
  const auto result = Timed(&latencies_.enable_sensor, [this] {
    connection_mutex_.AssertHeld();
    return service_queue_->enableSensor(sensor_handle_, sampling_period_us_, /*maxBatchReportLatencyUs=*/0);
  });
  if (!result.isOk()) return InternalError("Failed to enable sensor, " + result.getDescription());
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
    AIBinder_setMinSchedulerPolicy(callback->asBinder().get(), policy, priority);
  }
  const auto result =
      Timed(&latencies_.create_event_queue, [&] { return manager->createEventQueue(callback, &service_queue_); });
  if (!result.isOk()) return InternalError("Failed to create event queue, " + result.getDescription());
  return service_queue_ != nullptr ? OkStatus() : InternalError("Failed to get event queue");
}

Status SensorListener::Disable() {
  MutexLock lock(connection_mutex_);
  if (!enabled_) return OkStatus();
  const auto result = Timed(&latencies_.disable_sensor, [this] {
    connection_mutex_.AssertHeld();
    return service_queue_->disableSensor(sensor_handle_);
  });
  if (!result.isOk()) return InternalError("Failed to disable sensor, " + result.getDescription());
  enabled_ = false;
  return OkStatus();
}

Status SensorListener::SetEventCallback(EventCallback callback) {
  MutexLock lock(callback_mutex_);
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
  if (event.sensorHandle != sensor_handle_ || event.sensorType == SensorType::ADDITIONAL_INFO) return;
  const QueuedSensorEvent queued = {event, GetCurrentBootTimeNanos()};
  {
    MutexLock lock(queue_mutex_);
    if (event_queue_.size() == queue_capacity_) event_queue_.pop_front();
    event_queue_.push_back(queued);
  }
  MutexLock lock(callback_mutex_);
  if (callback_) callback_(queued);
}

}  // namespace rezaz
