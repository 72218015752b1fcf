// The devices behind /dev/qmis-*, and the factory that opens them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/qmis/device/device.h"
#include "rezaz/qmis/device/syscall_interface.h"

namespace rezaz {

// An opened device node, with a pipe through which other threads end its waits.
class RealDevice : public Device {
 public:
  ~RealDevice() override;
  StatusOr<int64_t> Read(void* data, size_t size) override;
  Status Wait(uint32_t events, Duration timeout) override;
  Status Abort() override;
  DevicePlatformType GetDevicePlatformType() const override { return DevicePlatformType::kReal; }
  int GetFd() const override { return fd_; }
  Status Ioctl(uint32_t request, void* argument) override;

 private:
  friend class RealDeviceFactory;
  RealDevice(std::shared_ptr<DeviceTelemetryController> telemetry_controller, std::shared_ptr<FdEventRelay> event_relay,
             TelemetryDeviceId telemetry_id, std::unique_ptr<SyscallInterface> syscalls);

  Status OpenNode(const std::string& path, int access_mode);
  Status TakeAbortToken();

  const std::unique_ptr<SyscallInterface> syscalls_;
  int fd_ = -1;
  int pipe_read_fd_ = -1;
  int pipe_write_fd_ = -1;
};

// Opens kernel device nodes; the device context makes one and hands it to whatever opens devices.
class RealDeviceFactory {
 public:
  explicit RealDeviceFactory(std::shared_ptr<DeviceTelemetryController> telemetry_controller = nullptr,
                             std::shared_ptr<FdEventRelay> event_relay = nullptr);
  virtual ~RealDeviceFactory() = default;

  // "/dev/qmis-csi" as it is; O_RDONLY, O_WRONLY or O_RDWR.
  virtual StatusOr<std::unique_ptr<Device>> Open(const std::string& path, int access_mode,
                                                 TelemetryDeviceId id = {}) const;

 private:
  std::shared_ptr<DeviceTelemetryController> telemetry_controller_;
  std::shared_ptr<FdEventRelay> event_relay_;
};

}  // namespace rezaz
