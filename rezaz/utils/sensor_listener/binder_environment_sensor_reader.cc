// The EnvironmentSensorReader that listens to the sensor service, and its factory.

#include <algorithm>
#include <array>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/utils/sensor_listener/environment_sensor_reader.h"
#include "rezaz/utils/sensor_listener/sensor_listener.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"

namespace rezaz {
namespace {

using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorInfo;
using aidl::android::hardware::sensors::SensorType;

// By EnvironmentSensorType.
constexpr std::array kPlatformTypes = {SensorType::DEVICE_ORIENTATION, SensorType::LIGHT, SensorType::PROXIMITY};

// Answers from the event queue it inherits from SensorListener, so a read doesn't wait for the
// sensor to report. GetSensorHandle is the part that ties the base to one kind of sensor.
class BinderEnvironmentSensorReader : public SensorListener, public EnvironmentSensorReader {
 public:
  BinderEnvironmentSensorReader(EnvironmentSensorType type, int32_t sampling_period_us, int32_t queue_size,
                                std::optional<MinSchedulerPolicy> min_scheduler_policy)
      : SensorListener(queue_size, sampling_period_us, min_scheduler_policy),
        platform_type_(kPlatformTypes.at(EnumToValue(type))),
        name_(EnvironmentSensorTypeToString(type)) {
    LOG(DEBUG) << "Created BinderEnvironmentSensorReader, type: " << name_;
  }

  ~BinderEnvironmentSensorReader() override {
    LOG(DEBUG) << "Destroying BinderEnvironmentSensorReader, type: " << name_;
    // Done here and not left to the base: once this destructor ends, the members are gone and
    // GetSensorHandle no longer resolves to this class. A destructor can't return the status, so
    // it is logged.
    if (const Status status = Disable(); !status.ok()) {
      LOG(ERROR) << "Failed to disable BinderEnvironmentSensorReader, " << status;
    }
  }

  std::optional<EnvironmentSensorSample> GetLatestSample() override {
    const std::vector<EnvironmentSensorSample> samples = GetRecentSamples(1);
    return samples.empty() ? std::nullopt : std::optional(samples[0]);
  }

  std::vector<EnvironmentSensorSample> GetRecentSamples(size_t max_count) override {
    std::vector<EnvironmentSensorSample> samples;
    MutexLock lock(queue_mutex_);
    // Walks back from the newest event, so max_count keeps the latest readings, and skipped events
    // don't count towards it. With scalars 1, 2, 3 and a count of 2 it collects 3 and 2, and the
    // reversal below returns 2, 3.
    for (auto it = event_queue_.rbegin(); it != event_queue_.rend() && samples.size() < max_count; ++it) {
      const Event& event = it->sensor_event;
      if (event.payload.getTag() != Event::PayloadTag::scalar) continue;  // another process sent it
      samples.push_back({event.timestamp, event.payload.get<Event::PayloadTag::scalar>(), it->receive_time_ns});
    }
    std::ranges::reverse(samples);
    return samples;
  }

 private:
  StatusOr<int32_t> GetSensorHandle() override {
    const auto manager = ConnectToSensorManager(name_);
    if (manager == nullptr) return InternalError("Failed to get sensor manager");
    const auto sensor = AskSensorService<SensorInfo>(
        [manager, type = platform_type_](auto* sensor) { return manager->getDefaultSensor(type, sensor); });
    if (!sensor.ok()) {
      return NotFoundErrorBuilder() << "Failed to get default sensor, type: " << name_ << ", "
                                    << sensor.status().message();
    }
    LOG(DEBUG) << "Found handle, type: " << name_ << ", handle: " << sensor->sensorHandle;
    return sensor->sensorHandle;
  }

  // Set once in the constructor, so GetSensorHandle can read it without a lock.
  const SensorType platform_type_;
  // A view, so the type's text has to outlive the reader.
  const std::string_view name_;
};

}  // namespace

StatusOr<std::shared_ptr<EnvironmentSensorReader>> CreateEnvironmentSensorReader(
    EnvironmentSensorType type, int32_t sampling_period_us, int32_t queue_size,
    std::optional<MinSchedulerPolicy> min_scheduler_policy) {
  auto reader =
      std::make_shared<BinderEnvironmentSensorReader>(type, sampling_period_us, queue_size, min_scheduler_policy);
  // Enabling waits until the object is complete, since a virtual call from the base's constructor
  // wouldn't reach this class's GetSensorHandle. On failure the only reference goes and the
  // destructor runs, so Disable is also called on a reader that was not enabled.
  RETURN_IF_ERROR(reader->Enable());
  LOG(INFO) << "Enabled BinderEnvironmentSensorReader, type: " << EnvironmentSensorTypeToString(type);
  return reader;
}

}  // namespace rezaz
