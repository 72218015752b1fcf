#include "rezaz/utils/motion_sensor_reader/binder_motion_sensor_data_streamer.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"
#include "rezaz/utils/sensor_listener/timed.h"

namespace rezaz {
namespace {

using aidl::android::hardware::sensors::Event;
using aidl::android::hardware::sensors::SensorInfo;

constexpr int kTraceLevel = 5;

}  // namespace

StatusOr<std::shared_ptr<MotionSensorDataStreamer>> BinderMotionSensorDataStreamer::CreateSensorConnection(
    const MotionSensorDataStreamerOptions& options, SensorType type, Callback callback) {
  auto streamer = std::make_shared<BinderMotionSensorDataStreamer>(options, type, std::move(callback));
  const PerfTrace trace(kTraceLevel, "BinderMotionSensorDataStreamer::CreateSensorConnection");
  Duration spent;
  RETURN_IF_ERROR(Timed(&spent, [&] { return streamer->Enable(); }));
  if (IsSlow(spent)) {
    LOG(WARNING) << "BinderMotionSensorDataStreamer create sensor connection for " << streamer->name_ << " spent "
                 << spent << ": " << streamer->DebugStr();
  }
  return streamer;
}

BinderMotionSensorDataStreamer::BinderMotionSensorDataStreamer(const MotionSensorDataStreamerOptions& options,
                                                               SensorType type, Callback callback)
    : SensorListener(options.event_queue_size, ToInt64Microseconds(options.sampling_period), options.scheduling),
      type_(type),
      sample_callback_(std::move(callback)) {}

BinderMotionSensorDataStreamer::~BinderMotionSensorDataStreamer() {
  LOG(DEBUG) << "Destroying BinderMotionSensorDataStreamer, type: " << name_;
  if (const Status status = BinderMotionSensorDataStreamer::StopStreaming(); !status.ok()) {
    LOG(ERROR) << "Failed to stop streaming while destroying BinderMotionSensorDataStreamer, type: " << name_
               << ", msg: " << status;
  }
  const PerfTrace trace(kTraceLevel, "BinderMotionSensorDataStreamer::DestroySensorConnection");
  Duration spent;
  if (const Status status = Timed(&spent, [this] { return Disable(); }); !status.ok()) {
    LOG(ERROR) << "Failed to destroy sensor connection while destroying BinderMotionSensorDataStreamer, type: " << name_
               << ", msg: " << status;
  }
  if (IsSlow(spent)) {
    LOG(WARNING) << "BinderMotionSensorDataStreamer destroy sensor connection for " << name_ << " spent " << spent
                 << ": " << DebugStr();
  }
}

Status BinderMotionSensorDataStreamer::StartStreaming() {
  return SetEventCallback([this](const QueuedSensorEvent&) { DeliverQueuedEvents(); });
}

StatusOr<int32_t> BinderMotionSensorDataStreamer::GetSensorHandle() {
  const auto manager = Timed(&get_service_manager_, [this] { return ConnectToSensorManager(name_); });
  if (manager == nullptr) return InternalError("Failed to get sensor manager");
  const auto sensor = Timed(&get_default_sensor_, [&] {
    return AskSensorService<SensorInfo>(
        [manager, type = type_](auto* sensor) { return manager->getDefaultSensor(type, sensor); });
  });
  if (!sensor.ok()) {
    return NotFoundErrorBuilder() << "Failed to get default sensor, type: " << name_ << ", "
                                  << sensor.status().message();
  }
  LOG(DEBUG) << "Found handle, type: " << name_ << ", handle: " << sensor->sensorHandle;
  return sensor->sensorHandle;
}

void BinderMotionSensorDataStreamer::DeliverQueuedEvents() {
  std::vector<BufferedMotionSample> samples;
  {
    const MutexLock lock(queue_mutex_);
    for (const auto& [event, receive_time_ns] : event_queue_) {
      if (event.payload.getTag() != Event::PayloadTag::vec3) continue;  // another process sent it
      const auto [x, y, z] = event.payload.get<Event::PayloadTag::vec3>();
      samples.push_back({event.timestamp, GetCurrentBootTimeNanos(), x, y, z});
    }
    event_queue_.clear();
  }
  sample_callback_(std::move(samples));
}

std::string BinderMotionSensorDataStreamer::DebugStr() const {
  const std::string latencies = StrCat("{get_service_manager = ", FormatDuration(get_service_manager_),
                                       ", get_default_sensor = ", FormatDuration(get_default_sensor_), "}");
  return BuildRezazDebugStr(
      "BinderDataStreamer",
      {{"name", name_}, {"sensor_hal_latencies", latencies}, {"sensor_listener_latencies", LatenciesToString()}});
}

}  // namespace rezaz
