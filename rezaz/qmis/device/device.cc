#include "rezaz/qmis/device/device.h"

#include <utility>

namespace rezaz {
namespace {

// The first half of a dequeue with payload, which only learns the size.
bool IsSizeQuery(const qmis_cmd_header& command) {
  if (command.id != QMIS_CMD_ID_EVENT_DEQUEUE) return false;
  const auto& dequeue = reinterpret_cast<const qmis_cmd_event_dequeue&>(command);
  return dequeue.payload_size != 0 && dequeue.buffer == 0;
}

}  // namespace

Device::Device(std::shared_ptr<DeviceTelemetryController> telemetry_controller,
               std::shared_ptr<FdEventRelay> event_relay, TelemetryDeviceId telemetry_id, int64_t reserved)
    : reserved_(reserved),
      telemetry_id_(telemetry_id),
      telemetry_controller_(std::move(telemetry_controller)),
      event_relay_(std::move(event_relay)) {}

Device::~Device() = default;

Status Device::ReservedOperation() { return UnimplementedError("Not implemented"); }

// Within a session the controller supplies the telemetry. Outside one only failures count, and the first makes it.
void Device::RecordCommand(const qmis_cmd_header& command) {
  if (telemetry_controller_ == nullptr || IsSizeQuery(command)) return;
  const bool has_session = telemetry_controller_->HasSession();
  if (command.ret_code == 0 && !has_session) return;
  if (const ReaderLock lock(telemetry_mutex_); telemetry_ != nullptr) return telemetry_->OnCommand(command);
  if (has_session) return;

  const MutexLock lock(telemetry_mutex_);
  if (telemetry_ == nullptr) telemetry_ = telemetry_controller_->CreateDeviceTelemetry(telemetry_id_);
  if (telemetry_ != nullptr) telemetry_->OnCommand(command);
}

std::unique_ptr<DeviceTelemetry> Device::SwapTelemetry(std::unique_ptr<DeviceTelemetry> telemetry) {
  const MutexLock lock(telemetry_mutex_);
  return std::exchange(telemetry_, std::move(telemetry));
}

}  // namespace rezaz
