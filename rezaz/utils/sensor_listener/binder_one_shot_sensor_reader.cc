// The OneShotSensorReader that listens to the sensor service, and its factory.

#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/sensor_listener/one_shot_sensor_reader.h"
#include "rezaz/utils/sensor_listener/sensor_listener.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"

namespace rezaz {
namespace {

using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorInfo;

constexpr int kQueueCapacity = 10;
constexpr int kSamplingPeriodUs = 5000;

// None for what another process has made up.
std::optional<OneShotSensorEvent> ToOneShotEvent(const QueuedSensorEvent& queued) {
  const Event& event = queued.sensor_event;
  if (event.payload.getTag() != Event::PayloadTag::scalar) return std::nullopt;
  return OneShotSensorEvent{event.payload.get<Event::PayloadTag::scalar>(), event.timestamp, queued.receive_time_ns};
}

// Passes detections on to its listeners and switches the sensor on again after each. Two locks are
// in play: the inherited queue_mutex_ for the events and mutex_ for the listeners.
class BinderOneShotSensorReader : public SensorListener, public OneShotSensorReader {
 public:
  BinderOneShotSensorReader() : SensorListener(kQueueCapacity, kSamplingPeriodUs, std::nullopt) {
    LOG(INFO) << "Created BinderOneShotSensorReader, type: FreefallSensor";
    // Set before the factory calls Enable, so that no detection arrives without a receiver. The
    // lambda holds a bare this and doesn't keep the reader alive, so the callback must not run
    // once the reader is gone.
    SetEventCallback([this](const QueuedSensorEvent& queued) { OnDetection(queued); }).IgnoreError();
  }

  ~BinderOneShotSensorReader() override {
    LOG(INFO) << "Destroying BinderOneShotSensorReader, type: FreefallSensor";
    if (const Status status = Disable(); !status.ok()) {
      LOG(INFO) << "Failed to disable BinderOneShotSensorReader, " << status;
    }
  }

  void AddListener(std::function<void(const OneShotSensorEvent&)> listener) override {
    // Waits while a detection is being delivered; a listener that called this from its own
    // callback would wait for itself.
    const MutexLock lock(mutex_);
    listeners_.push_back(std::move(listener));
  }

  std::optional<OneShotSensorEvent> GetLatestEvent() override {
    const MutexLock lock(queue_mutex_);
    // Goes back past events without a scalar, so that one of those at the end doesn't hide an
    // older detection.
    for (auto it = event_queue_.rbegin(); it != event_queue_.rend(); ++it) {
      if (const auto event = ToOneShotEvent(*it)) return event;
    }
    return std::nullopt;
  }

 private:
  StatusOr<int32_t> GetSensorHandle() override {
    const auto manager = ConnectToSensorManager("FreefallSensor");
    if (manager == nullptr) return InternalError("FreefallSensor Failed to get sensor manager.");
    const auto sensors =
        AskSensorService<std::vector<SensorInfo>>([=](auto* sensors) { return manager->getSensorList(sensors); });
    if (!sensors.ok()) {
      return NotFoundError("FreefallSensor Failed to get sensor list, " + std::string(sensors.status().message()));
    }
    for (const SensorInfo& sensor : *sensors) {
      // Compares the end of the name and takes the first hit: a name ending in FREE FALL fits, one
      // with more text after it does not.
      if (!EndsWithIgnoreCase(sensor.name, "Free Fall")) continue;
      LOG(INFO) << "Found handle, name: FreefallSensor, handle: " << sensor.sensorHandle;
      return sensor.sensorHandle;
    }
    return NotFoundError("Failed to find handle, type: FreefallSensor");
  }

  // The sensor has switched itself off.
  void OnDetection(const QueuedSensorEvent& queued) {
    // Comes first, so that neither an event without a scalar nor a slow listener delays switching
    // the sensor on. If it fails, the listeners still hear of this event.
    if (const Status status = EnableAgain(); !status.ok())
      LOG(ERROR) << "Failed to re-enable one-shot sensor: " << status;
    const std::optional<OneShotSensorEvent> event = ToOneShotEvent(queued);
    if (!event) return;
    const MutexLock lock(mutex_);
    for (const auto& listener : listeners_) listener(*event);
  }

  Mutex mutex_;  // held while the listeners run
  std::vector<std::function<void(const OneShotSensorEvent&)>> listeners_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace

StatusOr<std::shared_ptr<OneShotSensorReader>> CreateBinderOneShotSensorReader() {
  auto reader = std::make_shared<BinderOneShotSensorReader>();
  // On an error the only reference is dropped, and the destructor still calls Disable.
  RETURN_IF_ERROR(reader->Enable());
  LOG(INFO) << "Enabled BinderOneShotSensorReader, type: FreefallSensor";
  return reader;
}

}  // namespace rezaz
