#include "rezaz/controllers/telemetry/session_telemetry_controller.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/controllers/telemetry/qmis_telemetry.h"
#include "rezaz/qmis/device/device.h"

namespace rezaz {

SessionTelemetryController::SessionTelemetryController(std::shared_ptr<TelemetryController> telemetry_controller)
    : telemetry_controller_(std::move(telemetry_controller)) {}

void SessionTelemetryController::SetTelemetryController(std::shared_ptr<TelemetryController> telemetry_controller) {
  const MutexLock lock(controller_mutex_);
  telemetry_controller_.swap(telemetry_controller);
}

Status SessionTelemetryController::AddDevice(Device* device, std::string_view node, const TelemetryDeviceId& id) {
  constexpr std::string_view kNodePrefix = "/dev/qmis-";
  if (!node.starts_with(kNodePrefix)) return InternalError(StrCat("Unable to get device name from node: ", node));

  const MutexLock lock(mutex_);
  devices_.push_back({std::string(node.substr(kNodePrefix.size())), id, device});
  if (hal_id_.has_value() && JoinSession(devices_.back()))
    LOG(WARNING) << "Telemetry was not previously disabled for device " << devices_.back().name;
  return OkStatus();
}

Status SessionTelemetryController::RemoveDevice(Device* device) {
  const MutexLock lock(mutex_);
  const auto entry = std::ranges::find(devices_, device, &DeviceEntry::device);
  if (entry == devices_.end()) return InternalError("Telemetry failed to removed target qmis device");
  devices_.erase(entry);
  if (hal_id_.has_value()) {
    device->SwapTelemetry(nullptr);
    SetHalId(std::nullopt);
  }
  return OkStatus();
}

void SessionTelemetryController::LogSessionInfo(const SessionInfo& info) {
  if (!telemetry_controller()->LogSessionInfo(info).ok())
    LOG(WARNING) << "Unable to log session information with hal_id: " << info.hal_id.value_or(0);

  const MutexLock lock(mutex_);
  SetHalId(info.hal_id);
  for (const DeviceEntry& entry : devices_) {
    // Between sessions a device has telemetry only if one of its commands failed.
    if (!JoinSession(entry)) LOG(INFO) << "Telemetry was not initialized " << entry.name;
  }
}

void SessionTelemetryController::EndSession() {
  int64_t hal_id = 0;
  std::vector<CommandStat> commands;
  std::vector<EventStat> events;
  {
    const MutexLock lock(mutex_);
    if (!hal_id_.has_value()) return;
    hal_id = *hal_id_;
    for (const DeviceEntry& entry : devices_) {
      const std::unique_ptr<DeviceTelemetry> telemetry = entry.device->SwapTelemetry(nullptr);
      if (telemetry == nullptr) {
        LOG(WARNING) << "Telemetry was not previously set for device " << entry.name;
        continue;
      }
      std::ranges::copy(telemetry->GetCommandStats(), std::back_inserter(commands));
      std::ranges::copy(telemetry->GetEventStats(), std::back_inserter(events));
    }
    SetHalId(std::nullopt);
  }

  const std::shared_ptr<TelemetryController> controller = telemetry_controller();
  if (!controller->LogCommandTelemetry(hal_id, commands).ok())
    LOG(WARNING) << "Unable to log the cmd telemetry of session: " << hal_id;
  if (!controller->LogEventTelemetry(hal_id, events).ok())
    LOG(WARNING) << "Unable to log the event telemetry of session: " << hal_id;
}

std::unique_ptr<DeviceTelemetry> SessionTelemetryController::CreateDeviceTelemetry(const TelemetryDeviceId& id) {
  return std::make_unique<QmisTelemetry>(telemetry_controller(), std::nullopt, id);
}

std::shared_ptr<TelemetryController> SessionTelemetryController::telemetry_controller() const {
  const MutexLock lock(controller_mutex_);
  return telemetry_controller_;
}

void SessionTelemetryController::SetHalId(std::optional<int64_t> hal_id) {
  hal_id_ = hal_id;
  has_session_ = hal_id.has_value();
}

bool SessionTelemetryController::JoinSession(const DeviceEntry& entry) {
  return entry.device->SwapTelemetry(std::make_unique<QmisTelemetry>(telemetry_controller(), hal_id_, entry.id)) !=
         nullptr;
}

}  // namespace rezaz
