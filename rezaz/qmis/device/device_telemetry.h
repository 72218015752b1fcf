// What a device knows of those who count its commands; the telemetry controllers implement it.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class Device;

// Sees every command of one device. Called from several threads at once.
class DeviceTelemetry {
 public:
  virtual ~DeviceTelemetry() = default;
  virtual void OnCommand(const qmis_cmd_header& command) = 0;  // the head of the whole packet
  virtual std::vector<CommandStat> GetCommandStats() const = 0;
  virtual std::vector<EventStat> GetEventStats() const = 0;
};

// Knows all devices and gives each its telemetry.
class DeviceTelemetryController {
 public:
  virtual ~DeviceTelemetryController() = default;
  virtual Status AddDevice(Device* device, std::string_view node, const TelemetryDeviceId& id) = 0;
  virtual Status RemoveDevice(Device* device) = 0;
  virtual std::unique_ptr<DeviceTelemetry> CreateDeviceTelemetry(const TelemetryDeviceId& id) = 0;
  virtual bool HasSession() const = 0;  // asked at every command: an atomic read
};

}  // namespace rezaz
