#include "rezaz/qmis/device/syscall_interface.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/imaging_driver/posix.h"

namespace rezaz {

int SyscallInterface::PollUninterrupted(pollfd* fds, nfds_t count, Duration timeout) {
  const int64_t start_ns = GetCurrentBootTimeNanos();
  int result = Poll(fds, count, timeout);
  while (result < 0 && Errno() == EINTR) {
    result = Poll(fds, count, timeout - Nanoseconds(GetCurrentBootTimeNanos() - start_ns));
  }
  return result;
}

ssize_t SystemSyscalls::Write(int fd, const void* data, size_t size) { return write(fd, data, size); }

ssize_t SystemSyscalls::Read(int fd, void* data, size_t size) { return imaging_driver::Read(fd, data, size); }

ssize_t SystemSyscalls::PRead(int fd, void* data, size_t size, off_t offset) { return pread(fd, data, size, offset); }

int SystemSyscalls::Poll(pollfd* fds, nfds_t count, Duration timeout) {
  return imaging_driver::Poll(fds, count, ToUnixPollTimeout(timeout));
}

int SystemSyscalls::Pipe(int fds[2]) { return pipe2(fds, O_CLOEXEC); }

int SystemSyscalls::Ioctl(int fd, unsigned long request, void* argument) {
  return imaging_driver::Ioctl(fd, request, argument);
}

int SystemSyscalls::Errno() { return errno; }

int SystemSyscalls::Open(const char* path, int flags) { return imaging_driver::Open(path, flags); }

int SystemSyscalls::Close(int fd) { return imaging_driver::Close(fd); }

int SystemSyscalls::EventFd(int flags) { return eventfd(0, flags); }

int SystemSyscalls::EpollCreate1(int flags) { return epoll_create1(flags); }

int SystemSyscalls::EpollCtl(int epoll_fd, int operation, int fd, epoll_event* event) {
  return epoll_ctl(epoll_fd, operation, fd, event);
}

int SystemSyscalls::EpollWait(int epoll_fd, epoll_event* events, int max_events, int timeout_ms) {
  return epoll_wait(epoll_fd, events, max_events, timeout_ms);
}

std::unique_ptr<SyscallInterface> MakeSyscallInterface() { return std::make_unique<SystemSyscalls>(); }

}  // namespace rezaz
