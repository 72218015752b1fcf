#include "rezaz/drivers/sensors/common/sensor_frame_events.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"

namespace rezaz {
namespace {

constexpr uint32_t kCsiDevice = 1;
constexpr uint32_t kPdpDevice = 2;

// The first core takes the large sensor, if the device has one, and otherwise the rear one of these.
std::optional<size_t> FindFrontEndCore(std::string_view name, CameraPosition position, bool has_large_sensor) {
  if (name == "PAVRINUW") return 2;
  if (IsFrontPosition(position) && (name == "GORLAN" || name == "PAVRIN" || name == "KELTRANOOUTERFRONT")) {
    return has_large_sensor ? 0 : 1;
  }
  if (position == CameraPosition::kRear && name == "GORLAN") return has_large_sensor ? 1 : 0;
  return std::nullopt;
}

}  // namespace

SensorFrameEvents::SensorFrameEvents(const SensorSetup& setup, SensorBus& bus) : setup_(setup), bus_(bus) {
  const SensorDriverOptions& options = setup.options;
  if (options.frame_start_event && options.frame_end_event) {
    Register(*options.frame_start_event, *options.frame_end_event, std::nullopt);
  }
}

std::optional<SensorFrameEvents::Source> SensorFrameEvents::frame_start() const {
  MutexLock lock(mutex_);
  return frame_start_event_;
}

std::optional<SensorFrameEvents::Source> SensorFrameEvents::frame_end() const {
  MutexLock lock(mutex_);
  return frame_end_event_ && alternative_frame_end_event_ ? alternative_frame_end_event_ : frame_end_event_;
}

void SensorFrameEvents::Register(EventId frame_start, EventId frame_end, std::optional<uint32_t> device_id) {
  MutexLock lock(mutex_);
  CHECK(!frame_start_event_.has_value() && !frame_end_event_.has_value());
  frame_start_event_ = {frame_start, device_id.value_or(kCsiDevice)};
  frame_end_event_ = {frame_end, device_id.value_or(kCsiDevice)};
}

void SensorFrameEvents::Unregister() {
  MutexLock lock(mutex_);
  frame_start_event_ = frame_end_event_ = std::nullopt;
}

void SensorFrameEvents::ChooseAlternativeFrameEnd(bool has_large_sensor) {
  const std::vector<EventId>& events = setup_.options.alternative_frame_end_events;
  const std::optional<size_t> core =
      FindFrontEndCore(setup_.name, setup_.module.module_spec.position, has_large_sensor);
  if (per_frame_event_enabled_ || !core || *core >= events.size()) return;
  MutexLock lock(mutex_);
  alternative_frame_end_event_ = {events[*core], kPdpDevice};
}

Status SensorFrameEvents::EnableFrameEvents(bool enable) {
  if (enable == per_frame_event_enabled_) return OkStatus();
  per_frame_event_enabled_ = false;
  const std::optional<Source> frame_start_event = frame_start();
  const std::optional<Source> frame_end_event = frame_end();
  CHECK(frame_start_event.has_value());
  CHECK(frame_end_event.has_value());
  QmisClient& client = bus_.client();
  const uint32_t control = enable ? kEventQueueEnable : 0;
  for (const Source& source : {*frame_start_event, *frame_end_event}) {
    RETURN_IF_ERROR(client.EventControlSet(source.device_id, source.event, control));
  }
  if (setup_.registers.temperature) {
    const EventId events[] = {SuccessEvent(SensorTransaction::kTemperature),
                              ErrorEvent(SensorTransaction::kTemperature)};
    RETURN_IF_ERROR(client.UpdateEventControls(client.GetDeviceId(), events, control));
  }
  per_frame_event_enabled_ = enable;
  return OkStatus();
}

}  // namespace rezaz
