#include "rezaz/utils/motion_sensor_reader/direct_channel_motion_sensor_data_streamer.h"

#include <fcntl.h>

#include "platform/android/graphics.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"
#include "rezaz/utils/sensor_listener/timed.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::sensorservice::IDirectReportChannel;
using aidl::android::hardware::sensors::SensorInfo;
using RateLevel = aidl::android::hardware::sensors::ISensors::RateLevel;

constexpr int kTraceLevel = 5;
constexpr uint64_t kUsage = 0x800003;  // sensor direct data, often read by the processor

// Times steps by name, for the report of a slow run.
class StepTimes {
 public:
  auto Run(std::string_view step, const auto& call) {
    return Timed(&steps_.emplace_back(step, Duration()).second, call);
  }

  Duration overall() const { return Nanoseconds(GetCurrentBootTimeNanos() - start_ns_); }

  std::string ToString() const {
    std::string text = StrCat("{overall = ", FormatDuration(overall()));
    for (const auto& [step, spent] : steps_) StrAppend(&text, ", ", step, " = ", FormatDuration(spent));
    return text + "}";
  }

 private:
  const int64_t start_ns_ = GetCurrentBootTimeNanos();
  std::vector<std::pair<std::string_view, Duration>> steps_;
};

}  // namespace

StatusOr<std::shared_ptr<MotionSensorDataStreamer>> DirectChannelMotionSensorDataStreamer::Initialize(
    const MotionSensorDataStreamerOptions& options, SensorType type, Callback callback) {
  auto streamer = std::make_shared<DirectChannelMotionSensorDataStreamer>(type, std::move(callback));
  const PerfTrace trace(kTraceLevel, "DirectChannelMotionSensorDataStreamer::Initialize");
  RETURN_IF_ERROR(streamer->AcquireResources(options)) << " sensor: " << streamer->name_;
  return streamer;
}

DirectChannelMotionSensorDataStreamer::~DirectChannelMotionSensorDataStreamer() {
  const PerfTrace trace(kTraceLevel, "DirectChannelMotionSensorDataStreamer::~DirectChannelMotionSensorDataStreamer");
  if (buffer_ == nullptr) return;
  StepTimes times;
  if (const Status status = times.Run("release_direct_channel", [this] { return StopChannel(); }); !status.ok()) {
    LOG(WARNING) << name_ << " Failed to stop sensor, message: " << status.message();
  }
  if (const Status status = times.Run("release_parser_and_buffer", [this] { return FreeBuffer(); }); !status.ok()) {
    LOG(WARNING) << name_ << " " << status;
  }
  if (IsSlow(times.overall())) LOG(WARNING) << name_ << " release resources spent " << times.ToString();
  LOG(INFO) << name_ << " resource released.";
}

void DirectChannelMotionSensorDataStreamer::Poll() {
  const MutexLock lock(mutex_);
  const DirectChannelEventParser::Events events = parser_->ParseEvents();
  const int64_t now = GetCurrentBootTimeNanos();
  std::vector<BufferedMotionSample> samples;
  samples.reserve(events.size());
  for (const sensors_event_t& event : events) {
    samples.push_back({event.timestamp, now, event.data[0], event.data[1], event.data[2]});
  }
  callback_(std::move(samples));
}

Status DirectChannelMotionSensorDataStreamer::AcquireResources(const MotionSensorDataStreamerOptions& options) {
  const uint64_t event_queue_size = options.event_queue_size;
  CHECK_GT(event_queue_size, 0);
  const size_t bytes = event_queue_size * sizeof(sensors_event_t);

  StepTimes times;
  const auto manager = times.Run("get_service_manager", [this] { return ConnectToSensorManager(name_); });
  if (manager == nullptr) return InternalError("Failed to get sensor manager.");
  RETURN_IF_ERROR(times.Run("get_default_sensor", [&] { return FindSensor(manager); }));
  RETURN_IF_ERROR(times.Run("create_hardware_buffer", [&] { return AllocateBuffer(bytes); }));
  RETURN_IF_ERROR(times.Run("create_direct_channel", [&] { return CreateChannel(manager, bytes); }));
  RETURN_IF_ERROR(times.Run("configure_direct_channel", [&] { return ConfigureChannel(options.sampling_period); }));
  RETURN_IF_ERROR(times.Run("lock_hardware_buffer", [&] { return LockBuffer(event_queue_size); }));
  LOG(INFO) << name_ << " resource acquired.";
  if (IsSlow(times.overall())) LOG(WARNING) << name_ << " acquire resources spent " << times.ToString();
  return OkStatus();
}

Status DirectChannelMotionSensorDataStreamer::FindSensor(const std::shared_ptr<ISensorManager>& manager) {
  const auto sensor = AskSensorService<SensorInfo>(
      [manager, type = type_](auto* sensor) { return manager->getDefaultSensor(type, sensor); });
  if (!sensor.ok()) return NotFoundError(StrCat("Failed to get default sensor, ret: ", sensor.status().message()));
  if ((sensor->flags & SensorInfo::SENSOR_FLAG_BITS_DIRECT_CHANNEL_GRALLOC) == 0) {
    return UnavailableError("Direct channel not supported.");
  }
  sensor_handle_ = sensor->sensorHandle;
  return OkStatus();
}

Status DirectChannelMotionSensorDataStreamer::AllocateBuffer(size_t bytes) {
  uint32_t stride = 0;
  const android::status_t status = android::GraphicBufferAllocator::get().allocate(
      bytes, /*height=*/1, static_cast<int32_t>(android::ui::PixelFormat::BLOB), /*layerCount=*/1, kUsage, &buffer_,
      &stride, "Rezaz");
  if (status == android::OK && buffer_ != nullptr) return OkStatus();
  return UnavailableError(StrCat("Failed to allocate hw buffer. status: ", status));
}

Status DirectChannelMotionSensorDataStreamer::CreateChannel(const std::shared_ptr<ISensorManager>& manager,
                                                            size_t bytes) {
  const auto memory = std::make_shared<ndk::ScopedFileDescriptor>(fcntl(buffer_->data[0], F_DUPFD_CLOEXEC, 0));
  ASSIGN_OR_RETURN(channel_, AskSensorService<std::shared_ptr<IDirectReportChannel>>([=](auto* channel) {
                     return manager->createGrallocDirectChannel(*memory, bytes, channel);
                   }),
                   "Failed to create gralloc direct channel");
  return channel_ != nullptr ? OkStatus() : InternalError("Failed to get gralloc direct channel");
}

Status DirectChannelMotionSensorDataStreamer::ConfigureChannel(Duration sampling_period) {
  constexpr double kSlowestFastHz = 110;
  constexpr double kSlowestVeryFastHz = 440;
  const double hz = 1 / ToDoubleSeconds(sampling_period);
  const RateLevel level = hz < kSlowestFastHz       ? RateLevel::NORMAL
                          : hz < kSlowestVeryFastHz ? RateLevel::FAST
                                                    : RateLevel::VERY_FAST;
  const auto configure = [channel = channel_, handle = sensor_handle_, level] {
    int32_t token = 0;
    return ToStatus(channel->configure(handle, level, &token));
  };
  RETURN_IF_ERROR(SensorServiceProcess()->Ask(configure, kSensorServiceLimit)) << "Failed to configure direct channel";
  return OkStatus();
}

Status DirectChannelMotionSensorDataStreamer::LockBuffer(size_t events) {
  void* address = nullptr;
  const android::Rect whole(events * sizeof(sensors_event_t), 1);
  if (android::GraphicBufferMapper::get().lock(buffer_, kUsage, whole, &address) != android::OK || address == nullptr) {
    return UnavailableError("Failed to lock hw buffer");
  }
  const MutexLock lock(mutex_);
  parser_.emplace(std::span(static_cast<const sensors_event_t*>(address), events));
  return OkStatus();
}

Status DirectChannelMotionSensorDataStreamer::StopChannel() {
  if (channel_ == nullptr) return OkStatus();
  const auto stop = [channel = std::exchange(channel_, nullptr), handle = sensor_handle_] {
    int32_t token = 0;
    return ToStatus(channel->configure(handle, RateLevel::STOP, &token));
  };
  RETURN_IF_ERROR(SensorServiceProcess()->Tell(stop, Peer::kLimit, kSensorServiceLimit))
      << "Failed to stop direct channel";
  return OkStatus();
}

Status DirectChannelMotionSensorDataStreamer::FreeBuffer() {
  const MutexLock lock(mutex_);
  if (parser_) android::GraphicBufferMapper::get().unlock(buffer_);
  parser_.reset();
  const android::status_t status = android::GraphicBufferAllocator::get().free(std::exchange(buffer_, nullptr));
  return status == android::OK ? OkStatus() : InternalError(StrCat("Failed to free hw buffer. status: ", status));
}

}  // namespace rezaz
