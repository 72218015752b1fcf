// The interface between the client and a kernel device, so that the client never touches a descriptor.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/device/device_telemetry.h"

namespace rezaz {

class FdEventRelay;

// One open kernel device. Only QmisClient and the event threads talk to it.
class Device {
 public:
  enum class DevicePlatformType : int32_t { kUnknown = 0, kReal = 1, kMock = 2 };  // a mock is never waited for
  enum : uint32_t { kReadable = 1, kWritable = 2, kError = 4 };                    // what to wait for

  virtual ~Device();
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  virtual StatusOr<int64_t> Read(void* data, size_t size) = 0;
  virtual Status Wait(uint32_t events, Duration timeout) = 0;
  virtual Status Abort() = 0;  // ends one Wait, the running one or the next, with Aborted
  virtual DevicePlatformType GetDevicePlatformType() const { return DevicePlatformType::kUnknown; }
  virtual int GetFd() const { return -1; }
  virtual int64_t GetReserved() const { return reserved_; }  // the value given at construction
  virtual Status Ioctl(uint32_t request, void* argument) = 0;
  virtual Status ReservedOperation();  // Unimplemented

  void RecordCommand(const qmis_cmd_header& command);  // after each command that reached the driver
  std::unique_ptr<DeviceTelemetry> SwapTelemetry(std::unique_ptr<DeviceTelemetry> telemetry);
  const std::shared_ptr<FdEventRelay>& event_relay() const { return event_relay_; }  // may be null

 protected:
  explicit Device(std::shared_ptr<DeviceTelemetryController> telemetry_controller = nullptr,
                  std::shared_ptr<FdEventRelay> event_relay = nullptr, TelemetryDeviceId telemetry_id = {},
                  int64_t reserved = 0);

  DeviceTelemetryController* telemetry_controller() const { return telemetry_controller_.get(); }

 private:
  const int64_t reserved_;
  const TelemetryDeviceId telemetry_id_;
  const std::shared_ptr<DeviceTelemetryController> telemetry_controller_;
  const std::shared_ptr<FdEventRelay> event_relay_;
  SharedMutex telemetry_mutex_;  // shared while a command is recorded
  std::unique_ptr<DeviceTelemetry> telemetry_ ABSL_GUARDED_BY(telemetry_mutex_);
};

}  // namespace rezaz
