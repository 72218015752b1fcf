// Turns descriptors into callbacks, for kernel fences and nodes that wait on them. Thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/device/syscall_interface.h"

namespace rezaz {

// A descriptor that closes with its last copy.
class SharedFd {
 public:
  SharedFd() = default;
  explicit SharedFd(int fd);  // owns it; a negative one is none
  int get() const;            // -1: none

 private:
  struct Owner;
  std::shared_ptr<const Owner> owner_;
};

// One thread that waits for descriptors which become readable once, such as fences, and then calls their listeners.
class FdEventRelay {
 public:
  using Listener = std::function<void(int fd, uint32_t events)>;  // EPOLL bits; called once
  enum class UnregisterBehavior : int32_t { kIgnorePendingListeners = 0, kCallPendingListeners = 1 };

  explicit FdEventRelay(std::shared_ptr<SyscallInterface> syscalls);
  ~FdEventRelay();  // every descriptor has been unregistered; a listener may be the one that destroys it

  // No lock is held while a listener runs, so it may call all three.
  Status Register(const SharedFd& fd);
  Status AddListener(const SharedFd& fd, Listener listener);  // at once, on this thread, when the descriptor has fired
  Status Unregister(const SharedFd& fd, UnregisterBehavior behavior);

 private:
  class Registry;

  const std::shared_ptr<SyscallInterface> syscall_;
  const std::shared_ptr<Registry> event_relay_;  // shared with the thread
  SharedFd stop_eventfd_;
  std::thread thread_;
};

}  // namespace rezaz
