// The SensorVsyncReader that listens to the sensor service, and its factory.

#include <absl/strings/match.h>

#include <cstring>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/utils/sensor_listener/sensor_listener.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"
#include "rezaz/utils/sensor_listener/sensor_vsync_reader.h"

namespace rezaz {
namespace {

using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorInfo;

constexpr int kSamplingPeriodUs = 5000;
// An event exactly this far away no longer matches, since FindClosestEvent starts with this as the
// least distance and takes what is strictly nearer.
constexpr Duration kFarthestMatch = Milliseconds(10);

// None for what another process has made up.
std::optional<SensorVsyncEvent> ToVsyncEvent(const QueuedSensorEvent& queued) {
  const Event& event = queued.sensor_event;
  // Has to come before the read below, because get() aborts the process when the union holds
  // another member.
  if (event.payload.getTag() != Event::PayloadTag::data) return std::nullopt;
  SensorVsyncEvent vsync = {.timestamp_ns = event.timestamp};
  // The counter sits in the first eight bytes of the float array as raw bits. Copying the bytes
  // keeps all 64 bits, where a conversion from a float would round large counters.
  std::memcpy(&vsync.counter, event.payload.get<Event::PayloadTag::data>().values.data(), sizeof(vsync.counter));
  return vsync;
}

class BinderSensorVsyncReader : public SensorListener, public SensorVsyncReader {
 public:
  BinderSensorVsyncReader(int cam_vsync_id, uint32_t event_queue_size)
      : SensorListener(event_queue_size, kSamplingPeriodUs, std::nullopt), cam_vsync_id_(cam_vsync_id) {
    LOG(INFO) << "Created BinderSensorVsyncReader, cam_vsync_id: " << cam_vsync_id_;
  }

  // The base class does not switch the sensor off by itself, so this has to. The shared pointer
  // has expired by now, so events that still come in are dropped. After a failed Enable() there is
  // nothing to switch off.
  ~BinderSensorVsyncReader() override {
    LOG(DEBUG) << "Destroying BinderSensorVsyncReader";
    if (const Status status = Disable(); !status.ok()) {
      LOG(ERROR) << "vsync Failed to disable BinderSensorVsyncReader, cam_vsync_id: " << cam_vsync_id_ << ", "
                 << status;
    }
  }

  Status SetEventProcessor(std::function<void(const SensorVsyncEvent&)> processor) override {
    // Wrapped in the lambda below, an empty processor would look like a set callback and throw at
    // the first event.
    if (!processor) return SetEventCallback(nullptr);
    return SetEventCallback([processor = std::move(processor)](const QueuedSensorEvent& queued) {
      if (const auto event = ToVsyncEvent(queued)) processor(*event);
    });
  }

  std::optional<SensorVsyncEvent> FindClosestEvent(int64_t timestamp_ns) override {
    if (!IsEnabled()) {
      LOG(ERROR) << "vsync sensor is not enabled, cam_vsync_id: " << cam_vsync_id_;
      return std::nullopt;
    }
    std::optional<SensorVsyncEvent> closest;
    Duration least = kFarthestMatch;
    // Needs just the queue's lock, which OnEvent has released before it runs the callback, so a
    // processor may search too.
    const MutexLock lock(queue_mutex_);
    for (const QueuedSensorEvent& queued : event_queue_) {
      const Duration distance = AbsDuration(Nanoseconds(queued.sensor_event.timestamp) - Nanoseconds(timestamp_ns));
      // At equal distances the older event stays: with events at 96 and 104 ms, a search for 100
      // ms finds 96.
      if (const auto event = ToVsyncEvent(queued); event && distance < least) {
        closest = event;
        least = distance;
      }
    }
    return closest;
  }

 private:
  StatusOr<int32_t> GetSensorHandle() override {
    const auto manager = ConnectToSensorManager("vsync");
    if (manager == nullptr) {
      return InternalErrorBuilder() << "vsync Failed to get sensor manager, cam_vsync_id: " << cam_vsync_id_;
    }
    const auto sensors =
        AskSensorService<std::vector<SensorInfo>>([=](auto* sensors) { return manager->getSensorList(sensors); });
    if (!sensors.ok()) {
      return NotFoundError("vsync Failed to get sensor list, " + std::string(sensors.status().message()));
    }
    // For id 3 this is "camera v-sync 3", which also finds "Camera V-Sync 3"; the type has to
    // match exactly.
    const std::string name = fmt::format("camera v-sync {:d}", cam_vsync_id_);
    for (const SensorInfo& sensor : *sensors) {
      if (sensor.typeAsString != "com.vorivu.sensor.camera_vsync" || !absl::EqualsIgnoreCase(sensor.name, name))
        continue;
      LOG(DEBUG) << "Found handle, type vsync, handle: " << sensor.sensorHandle << ", cam_vsync_id: " << cam_vsync_id_;
      return sensor.sensorHandle;
    }
    return NotFoundErrorBuilder() << "Failed to find handle, type: vsync, cam_vsync_id: " << cam_vsync_id_;
  }

  const int cam_vsync_id_;
};

}  // namespace

StatusOr<std::shared_ptr<SensorVsyncReader>> CreateBinderSensorVsyncReader(uint8_t cam_vsync_id,
                                                                           uint32_t event_queue_size) {
  // Enable() comes after make_shared because Connect() takes a weak pointer to the reader, which
  // the constructor could not give yet.
  auto reader = std::make_shared<BinderSensorVsyncReader>(cam_vsync_id, event_queue_size);
  RETURN_IF_ERROR(reader->Enable());
  // As a uint8_t the id would be logged as a character.
  LOG(INFO) << "Enabled BinderSensorVsyncReader, cam_vsync_id: " << int{cam_vsync_id};
  return reader;
}

}  // namespace rezaz
