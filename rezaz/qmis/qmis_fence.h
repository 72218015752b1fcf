// The fences of the imaging driver and other sync files, as a Fence. Thread-safe.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/device/syscall_interface.h"
#include "rezaz/qmis/fd_event_relay.h"

namespace rezaz {

// A fence of the kernel: hardware and processes can wait for it too. Signals once.
class QmisFence : public Fence {
 public:
  // Owns both descriptors, also when it fails. Without a signal descriptor only the kernel signals it, unless it is a
  // legacy fence: that is signalled through `fd`.
  static StatusOr<std::unique_ptr<QmisFence>> Create(bool legacy, int fd, std::optional<int> signal_fd,
                                                     std::shared_ptr<FdEventRelay> relay,
                                                     std::unique_ptr<SyscallInterface> syscalls);
  static StatusOr<std::unique_ptr<QmisFence>> Create(int fd, std::shared_ptr<FdEventRelay> relay,
                                                     std::unique_ptr<SyscallInterface> syscalls);
  QmisFence(bool legacy, int fd, std::optional<int> signal_fd, std::shared_ptr<FdEventRelay> relay,
            std::shared_ptr<SyscallInterface> syscalls);
  ~QmisFence() override;  // listeners that have not run do so now if it has signalled, and are dropped otherwise

  int GetFd() const { return fd_.get(); }  // stays the fence's: duplicate it to keep it

  FenceState WaitForDone(Duration timeout) const override;
  bool IsSignalable() const override;  // with a signal descriptor
  void Signal(const Status& status) override;
  void ResetFence() override;  // fatal "QMIS fence cannot be reset"
  bool IsQmisFence() const override { return true; }
  Status AddListenerImpl(FenceListener listener, SourceLocation location) override;  // Unavailable without a relay

 private:
  const bool legacy_;
  const std::shared_ptr<SyscallInterface> syscalls_;
  const SharedFd fd_;
  const SharedFd signal_fd_;
  const std::shared_ptr<FdEventRelay> relay_;  // may be null
  Mutex mutex_;
  bool registered_ ABSL_GUARDED_BY(mutex_) = false;  // with the relay, since the first listener
};

}  // namespace rezaz
