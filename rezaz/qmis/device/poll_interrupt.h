// A one-shot flag on an eventfd, for event threads and others that sleep in poll. Thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/device/device.h"
#include "rezaz/qmis/device/syscall_interface.h"

namespace rezaz {

// Wakes a thread that polls: its descriptor stands last among those the thread waits for.
class PollInterrupt : public Device {
 public:
  static StatusOr<std::unique_ptr<PollInterrupt>> Create(std::unique_ptr<SyscallInterface> syscalls);
  ~PollInterrupt() override;

  StatusOr<int64_t> Read(void* data, size_t size) override;  // OK, 0 bytes
  Status Wait(uint32_t events, Duration timeout) override;   // Wait, Abort and Ioctl: Unimplemented
  Status Abort() override;
  DevicePlatformType GetDevicePlatformType() const override { return DevicePlatformType::kReal; }
  int GetFd() const override { return fd_; }
  Status Ioctl(uint32_t request, void* argument) override;

  virtual Status Interrupt();  // FailedPrecondition when it is pending already: the thread wakes all the same
  virtual bool Reset();        // by the thread, once awake; true when it can be interrupted again

 private:
  PollInterrupt(std::unique_ptr<SyscallInterface> syscalls, int fd);

  const std::unique_ptr<SyscallInterface> syscalls_;
  const int fd_;
  Mutex mutex_;  // guards the eventfd's count, too
  bool reset_ ABSL_GUARDED_BY(mutex_) = true;
};

}  // namespace rezaz
