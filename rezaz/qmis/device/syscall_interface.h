// The system calls through which the camera reaches kernel devices, as an object that tests can replace.
#pragma once

#include <poll.h>
#include <sys/epoll.h>
#include <sys/types.h>

#include <cerrno>
#include <cstddef>
#include <functional>
#include <memory>

#include "rezaz/api/time/time.h"

namespace rezaz {

// Results and error numbers are the operating system's. Thread-safe.
class SyscallInterface {
 public:
  virtual ~SyscallInterface() = default;
  virtual ssize_t Write(int fd, const void* data, size_t size) = 0;
  virtual ssize_t Read(int fd, void* data, size_t size) = 0;
  virtual ssize_t PRead(int fd, void* data, size_t size, off_t offset) = 0;
  virtual int Poll(pollfd* fds, nfds_t count, Duration timeout) = 0;  // rounded up to milliseconds; may be infinite
  virtual int Pipe(int fds[2]) = 0;
  virtual int Ioctl(int fd, unsigned long request, void* argument) = 0;
  virtual int Errno() = 0;
  virtual int Open(const char* path, int flags) = 0;
  virtual int Close(int fd) = 0;
  virtual int EventFd(int flags) = 0;  // initial value 0
  virtual int EpollCreate1(int flags) = 0;
  virtual int EpollCtl(int epoll_fd, int operation, int fd, epoll_event* event) = 0;
  virtual int EpollWait(int epoll_fd, epoll_event* events, int max_events, int timeout_ms) = 0;

  // Repeats `call`, one of the above, while a signal interrupts it.
  auto Uninterrupted(const auto& call) {
    auto result = call();
    while (result < 0 && Errno() == EINTR) result = call();
    return result;
  }

  // Poll that goes on after a signal with the time that is left.
  int PollUninterrupted(pollfd* fds, nfds_t count, Duration timeout);
};

// The real calls. It has no state; a test derives from it to replace some of them.
class SystemSyscalls : public SyscallInterface {
 public:
  ssize_t Write(int fd, const void* data, size_t size) override;
  ssize_t Read(int fd, void* data, size_t size) override;
  ssize_t PRead(int fd, void* data, size_t size, off_t offset) override;
  int Poll(pollfd* fds, nfds_t count, Duration timeout) override;
  int Pipe(int fds[2]) override;
  int Ioctl(int fd, unsigned long request, void* argument) override;
  int Errno() override;
  int Open(const char* path, int flags) override;
  int Close(int fd) override;
  int EventFd(int flags) override;
  int EpollCreate1(int flags) override;
  int EpollCtl(int epoll_fd, int operation, int fd, epoll_event* event) override;
  int EpollWait(int epoll_fd, epoll_event* events, int max_events, int timeout_ms) override;
};

using SyscallFactory = std::function<std::unique_ptr<SyscallInterface>()>;
std::unique_ptr<SyscallInterface> MakeSyscallInterface();  // the real one

}  // namespace rezaz
