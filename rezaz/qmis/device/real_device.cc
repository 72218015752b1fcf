#include "rezaz/qmis/device/real_device.h"

#include <fcntl.h>

#include <iterator>
#include <utility>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr uint32_t kAbortToken = 0xFFFFFFFF;

short ToPollEvents(uint32_t events) {
  return (events & Device::kReadable ? POLLIN : 0) | (events & Device::kWritable ? POLLOUT : 0) |
         (events & Device::kError ? POLLERR : 0);
}

}  // namespace

RealDevice::RealDevice(std::shared_ptr<DeviceTelemetryController> telemetry_controller,
                       std::shared_ptr<FdEventRelay> event_relay, TelemetryDeviceId telemetry_id,
                       std::unique_ptr<SyscallInterface> syscalls)
    : Device(std::move(telemetry_controller), std::move(event_relay), telemetry_id), syscalls_(std::move(syscalls)) {}

RealDevice::~RealDevice() {
  for (const int fd : {fd_, pipe_read_fd_, pipe_write_fd_}) {
    if (fd >= 0) syscalls_->Close(fd);
  }
  if (telemetry_controller() == nullptr) return;
  if (const Status status = telemetry_controller()->RemoveDevice(this); !status.ok()) LOG(ERROR) << status;
}

Status RealDevice::OpenNode(const std::string& path, int access_mode) {
  int pipe_fds[2] = {-1, -1};
  if (syscalls_->Pipe(pipe_fds) != 0) return StatusFromErrno(syscalls_->Errno(), "Init pipe fd failed");
  pipe_read_fd_ = pipe_fds[0];
  pipe_write_fd_ = pipe_fds[1];
  for (const int fd : pipe_fds) fcntl(fd, F_SETFL, O_NONBLOCK);

  fd_ = syscalls_->Open(path.c_str(), access_mode | O_CLOEXEC);
  if (fd_ >= 0) return OkStatus();
  const int error = syscalls_->Errno();
  return StatusFromErrno(error, "Failed to open " + path);
}

StatusOr<int64_t> RealDevice::Read(void* data, size_t size) {
  if (fd_ < 0) return NotFoundError("Device not found");
  const ssize_t count = syscalls_->Uninterrupted([&] { return syscalls_->Read(fd_, data, size); });
  if (count < 0) return StatusFromErrno(syscalls_->Errno(), "read() failed");
  return count;
}

Status RealDevice::Ioctl(uint32_t request, void* argument) {
  if (fd_ < 0) return NotFoundError("Device not found");
  const int result = syscalls_->Uninterrupted([&] { return syscalls_->Ioctl(fd_, request, argument); });
  if (result == 0) return OkStatus();
  const int error = syscalls_->Errno();
  return error != 0 ? StatusFromErrno(error, "IOCTL failed") : UnknownError("IOCTL failed");
}

Status RealDevice::Wait(uint32_t events, Duration timeout) {
  pollfd entries[] = {{.fd = fd_, .events = ToPollEvents(events)},
                      {.fd = pipe_read_fd_, .events = POLLIN | POLLRDNORM}};
  const int ready = syscalls_->PollUninterrupted(entries, std::size(entries), timeout);
  if (ready < 0) return StatusFromErrno(syscalls_->Errno(), "Wait error");
  if (ready == 0) return DeadlineExceededError("Wait timed out");
  return entries[1].revents != 0 ? TakeAbortToken() : OkStatus();
}

Status RealDevice::TakeAbortToken() {
  uint32_t token = 0;
  const ssize_t count = syscalls_->Uninterrupted([&] { return syscalls_->Read(pipe_read_fd_, &token, sizeof(token)); });
  if (count < 0 && syscalls_->Errno() == EAGAIN)
    return AbortedError("Abort signal received, but likely acquired by another thread");
  if (count == sizeof(token) && token == kAbortToken) return AbortedError("Abort signal received by polling device");
  return InvalidArgumentError("Invalid data read from pipe");
}

Status RealDevice::Abort() {
  if (pipe_write_fd_ < 0) return NotFoundError("Device pipe fd is not found");
  const ssize_t count =
      syscalls_->Uninterrupted([&] { return syscalls_->Write(pipe_write_fd_, &kAbortToken, sizeof(kAbortToken)); });
  if (count >= 0) return count == sizeof(kAbortToken) ? OkStatus() : InternalError("Abort failed: incomplete write");
  const int error = syscalls_->Errno();
  return error == EPIPE ? OkStatus() : StatusFromErrno(error, "Abort failed");
}

RealDeviceFactory::RealDeviceFactory(std::shared_ptr<DeviceTelemetryController> telemetry_controller,
                                     std::shared_ptr<FdEventRelay> event_relay)
    : telemetry_controller_(std::move(telemetry_controller)), event_relay_(std::move(event_relay)) {}

StatusOr<std::unique_ptr<Device>> RealDeviceFactory::Open(const std::string& path, int access_mode,
                                                          TelemetryDeviceId id) const {
  if (access_mode != O_RDONLY && access_mode != O_WRONLY && access_mode != O_RDWR)
    return InvalidArgumentError("Unknown file access mode");
  std::unique_ptr<RealDevice> device(new RealDevice(telemetry_controller_, event_relay_, id, MakeSyscallInterface()));
  if (telemetry_controller_ != nullptr) {
    if (const Status status = telemetry_controller_->AddDevice(device.get(), path, id); !status.ok()) {
      LOG(ERROR) << "Unable to Add Qmis Device to Session Telemetry Controller: " << status;
    }
  }
  RETURN_IF_ERROR(device->OpenNode(path, access_mode));
  return device;
}

}  // namespace rezaz
