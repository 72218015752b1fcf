#include "rezaz/qmis/device/poll_interrupt.h"

#include <sys/eventfd.h>

#include <utility>

namespace rezaz {

StatusOr<std::unique_ptr<PollInterrupt>> PollInterrupt::Create(std::unique_ptr<SyscallInterface> syscalls) {
  const int fd = syscalls->EventFd(EFD_NONBLOCK | EFD_CLOEXEC);
  if (fd < 0) return StatusFromErrno(syscalls->Errno(), "Init eventfd failed");
  return std::unique_ptr<PollInterrupt>(new PollInterrupt(std::move(syscalls), fd));
}

PollInterrupt::PollInterrupt(std::unique_ptr<SyscallInterface> syscalls, int fd)
    : syscalls_(std::move(syscalls)), fd_(fd) {
  CHECK(fd_ >= 0) << "PollInterrupt fd is invalid";
}

PollInterrupt::~PollInterrupt() { syscalls_->Close(fd_); }

StatusOr<int64_t> PollInterrupt::Read(void*, size_t) { return 0; }

Status PollInterrupt::Wait(uint32_t, Duration) { return UnimplementedError("PollInterrupt does not require Wait"); }

Status PollInterrupt::Abort() { return UnimplementedError("PollInterrupt does not require Abort"); }

Status PollInterrupt::Ioctl(uint32_t, void*) { return UnimplementedError("PollInterrupt does not require Ioctl"); }

Status PollInterrupt::Interrupt() {
  const MutexLock lock(mutex_);
  if (!reset_) return FailedPreconditionError("Interrupt has not been reset.");
  const uint64_t count = 1;
  if (syscalls_->Uninterrupted([&] { return syscalls_->Write(fd_, &count, sizeof(count)); }) != sizeof(count)) {
    return StatusFromErrno(syscalls_->Errno(), "Error when writing to eventfd.");
  }
  reset_ = false;
  return OkStatus();
}

bool PollInterrupt::Reset() {
  const MutexLock lock(mutex_);
  uint64_t count = 0;
  if (!reset_)
    reset_ = syscalls_->Uninterrupted([&] { return syscalls_->Read(fd_, &count, sizeof(count)); }) == sizeof(count);
  return reset_;
}

}  // namespace rezaz
