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
  if (!sessions_.empty() && RestartCounts(devices_.back()) != nullptr)
    LOG(WARNING) << "Telemetry was not previously disabled for device " << devices_.back().name;
  return OkStatus();
}

Status SessionTelemetryController::RemoveDevice(Device* device) {
  const MutexLock lock(mutex_);
  const auto entry = std::ranges::find(devices_, device, &DeviceEntry::device);
  if (entry == devices_.end()) return InternalError("Telemetry failed to removed target qmis device");
  devices_.erase(entry);
  if (!sessions_.empty()) {
    device->SwapTelemetry(nullptr);
    sessions_.clear();
    has_session_ = false;
  }
  return OkStatus();
}

void SessionTelemetryController::LogSessionInfo(const SessionInfo& info) {
  if (!telemetry_controller()->LogSessionInfo(info).ok())
    LOG(WARNING) << "Unable to log session information with hal_id: " << info.hal_id.value_or(0);

  if (!info.hal_id.has_value()) return;

  const MutexLock lock(mutex_);
  const size_t already_open = sessions_.size();
  sessions_.push_back({.hal_id = *info.hal_id});
  has_session_ = true;
  for (const DeviceEntry& entry : devices_) {
    const std::unique_ptr<DeviceTelemetry> telemetry = RestartCounts(entry);
    // Between sessions a device has telemetry only if one of its commands failed.
    if (telemetry == nullptr) {
      LOG(INFO) << "Telemetry was not initialized " << entry.name;
    } else {
      AddCounts(*telemetry, std::span(sessions_).first(already_open));
    }
  }
}

void SessionTelemetryController::EndSession(int64_t hal_id) {
  Session ended;
  {
    const MutexLock lock(mutex_);
    const auto session = std::ranges::find(sessions_, hal_id, &Session::hal_id);
    if (session == sessions_.end()) return;
    ended = std::move(*session);
    sessions_.erase(session);
    has_session_ = !sessions_.empty();
    for (const DeviceEntry& entry : devices_) {
      const std::unique_ptr<DeviceTelemetry> telemetry = RestartCounts(entry);
      if (telemetry == nullptr) {
        LOG(WARNING) << "Telemetry was not previously set for device " << entry.name;
        continue;
      }
      AddCounts(*telemetry, {&ended, 1});
      AddCounts(*telemetry, sessions_);
    }
  }

  const std::shared_ptr<TelemetryController> controller = telemetry_controller();
  if (!controller->LogCommandTelemetry(hal_id, ended.commands).ok())
    LOG(WARNING) << "Unable to log the cmd telemetry of session: " << hal_id;
  if (!controller->LogEventTelemetry(hal_id, ended.events).ok())
    LOG(WARNING) << "Unable to log the event telemetry of session: " << hal_id;
}

void SessionTelemetryController::AddCounts(const DeviceTelemetry& telemetry, std::span<Session> sessions) {
  for (Session& session : sessions) {
    std::ranges::copy(telemetry.GetCommandStats(), std::back_inserter(session.commands));
    std::ranges::copy(telemetry.GetEventStats(), std::back_inserter(session.events));
  }
}

std::unique_ptr<DeviceTelemetry> SessionTelemetryController::CreateDeviceTelemetry(const TelemetryDeviceId& id) {
  return std::make_unique<QmisTelemetry>(telemetry_controller(), std::nullopt, id);
}

std::shared_ptr<TelemetryController> SessionTelemetryController::telemetry_controller() const {
  const MutexLock lock(controller_mutex_);
  return telemetry_controller_;
}

std::unique_ptr<DeviceTelemetry> SessionTelemetryController::RestartCounts(const DeviceEntry& entry) {
  if (sessions_.empty()) return entry.device->SwapTelemetry(nullptr);
  return entry.device->SwapTelemetry(
      std::make_unique<QmisTelemetry>(telemetry_controller(), sessions_.back().hal_id, entry.id));
}

}  // namespace rezaz
