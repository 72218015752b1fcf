#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/device/device_telemetry.h"

namespace rezaz {

// Knows every kernel device, lets each count its commands and events while a session's graph exists, and sends the
// counts when the session ends. Devices come and go through the device factory, sessions through the session manager.
// Cameras share devices, so sessions that run at the same time each get all counts of their time; an error is reported
// under the latest of them. Thread-safe.
class SessionTelemetryController : public Controller, public DeviceTelemetryController {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSessionTelemetry;

  explicit SessionTelemetryController(std::shared_ptr<TelemetryController> telemetry_controller);
  std::string GetName() const override { return "SessionTelemetryController"; }
  // Devices that already have their telemetry keep reporting to the one before.
  virtual void SetTelemetryController(std::shared_ptr<TelemetryController> telemetry_controller);

  // `node` begins with "/dev/qmis-". A device that comes during a session joins it.
  Status AddDevice(Device* device, std::string_view node, const TelemetryDeviceId& id) override;
  // Gives up the running sessions, whose counts would be incomplete.
  Status RemoveDevice(Device* device) override;

  virtual void LogSessionInfo(const SessionInfo& info);  // opens the session
  virtual void EndSession(int64_t hal_id);               // does nothing when it isn't open

  std::unique_ptr<DeviceTelemetry> CreateDeviceTelemetry(const TelemetryDeviceId& id) override;  // of no session
  bool HasSession() const override { return has_session_.load(std::memory_order_relaxed); }

 private:
  struct DeviceEntry {
    std::string name;
    TelemetryDeviceId id;
    Device* device;
  };
  struct Session {
    int64_t hal_id;
    std::vector<CommandStat> commands;  // until another session began or ended
    std::vector<EventStat> events;
  };

  std::shared_ptr<TelemetryController> telemetry_controller() const;
  static void AddCounts(const DeviceTelemetry& telemetry, std::span<Session> sessions);
  // Lets the device count anew, for the latest of `sessions_`, and returns what counted before; null when nothing did.
  std::unique_ptr<DeviceTelemetry> RestartCounts(const DeviceEntry& entry) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Lock order: mutex_, a device's telemetry lock, controller_mutex_.
  Mutex mutex_;
  std::vector<DeviceEntry> devices_ ABSL_GUARDED_BY(mutex_);
  std::vector<Session> sessions_ ABSL_GUARDED_BY(mutex_);  // the latest last
  std::atomic<bool> has_session_ = false;                  // follows sessions_

  mutable Mutex controller_mutex_;
  std::shared_ptr<TelemetryController> telemetry_controller_ ABSL_GUARDED_BY(controller_mutex_);
};

}  // namespace rezaz
