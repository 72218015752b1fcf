/*
 * Wraps a fence descriptor whose state is read from the kernel, either as a legacy fence with a
 * plain read or as a sync file with an ioctl. Waiting polls the descriptor and then reads the
 * state; signaling writes a status value to the signal descriptor. Listeners go through a relay,
 * with which the fence registers on the first listener and unregisters in its destructor. An empty
 * FenceState means that no result is known yet, while a state with an error means that the fence
 * is finished or could not be read.
 */
#include "rezaz/qmis/qmis_fence.h"

#include <linux/sync_file.h>

#include <span>
#include <utility>

#include "fmt/format.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/qmis_helpers.h"

namespace rezaz {
namespace {

Status UnknownSignalStatus() { return UnknownError("Unable to get actual QmisFence signal status"); }

// A legacy fence gives -1 while it is pending, then a canonical status code or a negative errno value.
int32_t FromLegacyValue(int32_t value) {
  // Tested before the other negative values, or a pending fence would pass for an errno. A 4
  // becomes the negated errno of canonical code 4, and -5 stays -5.
  if (value == -1) return QMIS_FENCE_STATUS_NOT_SIGNALED;
  if (value == 0) return QMIS_FENCE_STATUS_SUCCESS;
  return value < 0 ? value : -CanonicalCodeToErrno(Status(static_cast<StatusCode>(value), ""));
}

// The kernel's word on the fence, without waiting.
FenceState ReadState(SyscallInterface& syscalls, int fd, bool legacy) {
  // Zeroed, so that the ioctl is asked for the summary alone and not for a list of fences. A
  // legacy read uses just the status field as its buffer.
  sync_file_info info{};
  const bool failed = syscalls.Uninterrupted([&]() -> ssize_t {
    return legacy ? syscalls.Read(fd, &info.status, sizeof(info.status))
                  : syscalls.Ioctl(fd, SYNC_IOC_FILE_INFO, &info);
  }) < 0;
  if (failed) {
    // Fetched before the logging, which may make calls that change errno.
    const int error = syscalls.Errno();
    LOG(ERROR) << StatusFromErrno(error, StrCat("QmisFence fail to get fence's status for fd ", fd));
    // Not an empty state, so callers do not take a failed read for a pending fence.
    return UnknownSignalStatus();
  }
  const int32_t status = legacy ? FromLegacyValue(info.status) : info.status;
  if (status == QMIS_FENCE_STATUS_NOT_SIGNALED) return std::nullopt;
  return status > 0 ? OkStatus() : StatusFromErrno(status, "QmisFence signal status");
}

Status CheckDescriptors(bool legacy, int fd, std::optional<int> signal_fd) {
  if (fd < 0) return InternalError(StrCat("QmisFence fd=", fd, " is invalid"));
  // A legacy fence is signaled through fd itself, so its signal_fd is ignored. A missing one is
  // valid and makes the fence unsignalable.
  if (legacy || !signal_fd) return OkStatus();
  if (*signal_fd < 0) return InternalError(StrCat("QmisFence signal_fd=", *signal_fd, " is invalid"));
  if (*signal_fd == fd) return InternalError(StrCat("QmisFence signal_fd=", fd, " must be different to fd=", fd));
  return OkStatus();
}

}  // namespace

StatusOr<std::unique_ptr<QmisFence>> QmisFence::Create(bool legacy, int fd, std::optional<int> signal_fd,
                                                       std::shared_ptr<FdEventRelay> relay,
                                                       std::unique_ptr<SyscallInterface> syscalls) {
  const Status valid = CheckDescriptors(legacy, fd, signal_fd);
  // Made in either case, so that it closes the descriptors.
  auto fence = std::make_unique<QmisFence>(legacy, fd, signal_fd, std::move(relay), std::move(syscalls));
  if (!valid.ok()) return valid;
  return fence;
}

StatusOr<std::unique_ptr<QmisFence>> QmisFence::Create(int fd, std::shared_ptr<FdEventRelay> relay,
                                                       std::unique_ptr<SyscallInterface> syscalls) {
  return Create(/*legacy=*/false, fd, std::nullopt, std::move(relay), std::move(syscalls));
}

// When both numbers are equal the two members share one SharedFd, so the descriptor is not closed
// twice. This matters even for the pair that Create rejects, since the fence is built before the
// error is returned. A missing signal_fd is stored as -1, which IsSignalable tests.
QmisFence::QmisFence(bool legacy, int fd, std::optional<int> signal_fd, std::shared_ptr<FdEventRelay> relay,
                     std::shared_ptr<SyscallInterface> syscalls)
    : legacy_(legacy),
      syscalls_(std::move(syscalls)),
      fd_(fd),
      signal_fd_(legacy || signal_fd == fd ? fd_ : SharedFd(signal_fd.value_or(-1))),
      relay_(std::move(relay)) {
  if (relay_ != nullptr)
    LOG(VERBOSE) << "QmisFence constructor fd=" << fd << " this=" << this << " listener_relay=" << relay_.get();
}

QmisFence::~QmisFence() {
  if (!registered_) return;
  using enum FdEventRelay::UnregisterBehavior;
  const bool signaled = IsSignaled();
  // Listeners still waiting are called if the fence has signaled and dropped if it has not.
  CHECK_EQ(relay_->Unregister(fd_, signaled ? kCallPendingListeners : kIgnorePendingListeners), OkStatus());
  LOG(VERBOSE) << "QmisFence destructor signaled=" << signaled << " fd=" << GetFd() << " this=" << this
               << " listener_relay=" << relay_.get();
}

FenceState QmisFence::WaitForDone(Duration timeout) const {
  pollfd entry{.fd = GetFd(), .events = POLLIN | POLLERR};
  const int ready = syscalls_->PollUninterrupted(&entry, 1, timeout);
  if (ready < 0) {
    const int error = syscalls_->Errno();
    LOG(ERROR) << "poll error with value " << error << " when waiting for QmisFence.";
  }
  // A timeout and a failed poll look the same to the caller; only the log tells them apart.
  if (ready <= 0) return std::nullopt;
  if (entry.revents & POLLERR) {
    LOG(ERROR) << "QmisFence kernel data is missing";
    return std::nullopt;
  }
  FenceState state = ReadState(*syscalls_, GetFd(), legacy_);
  if (!state)
    LOG(ERROR) << "QmisFence status not signaled after successful poll call. This is a BUG, most likely in QMIS.";
  return state;
}

bool QmisFence::IsSignalable() const { return signal_fd_.get() >= 0; }

void QmisFence::Signal(const Status& status) {
  CHECK(IsSignalable()) << "QMIS fence is not signalable, likely because it is a DMA fence";
  // Each kind is written in the form that ReadState understands: a legacy fence gets the canonical
  // code, so code 4 is written as 4, the other kind a negated errno.
  const int32_t value = legacy_ ? static_cast<int32_t>(status.code()) : -CanonicalCodeToErrno(status);
  // Repeats after a short write: if 1 of the 4 bytes is taken, the next round sends the remaining
  // 3.
  for (std::span<const std::byte> rest = std::as_bytes(std::span(&value, 1)); !rest.empty();) {
    const ssize_t count =
        syscalls_->Uninterrupted([&] { return syscalls_->Write(signal_fd_.get(), rest.data(), rest.size()); });
    if (count < 0) {
      const int error = syscalls_->Errno();
      LOG(ERROR) << "QmisFence fail to signal, fd is " << GetFd() << " and signal_fd is " << signal_fd_.get()
                 << " error code is " << -error;
    }
    // The caller is not told of a failure. A count of 0 ends the loop too, as it would make no
    // progress.
    if (count <= 0) return;
    rest = rest.subspan(count);
  }
}

void QmisFence::ResetFence() { LOG(FATAL) << "QMIS fence cannot be reset"; }

Status QmisFence::AddListenerImpl(FenceListener listener, SourceLocation location) {
  if (relay_ == nullptr) return UnavailableError("No listener thread assigned to fence.");
  // The lock lasts to the end of this if statement, so two first listeners cannot both register,
  // and AddListener runs without it. If Register fails, registered_ stays false: a later call
  // tries again and the destructor skips Unregister.
  if (const MutexLock lock(mutex_); !registered_) {
    RETURN_IF_ERROR(relay_->Register(fd_));
    registered_ = true;
  }
  // The fence may be gone when this runs, so it holds the descriptor itself.
  return relay_->AddListener(fd_, [listener = std::move(listener), held = fd_, syscalls = syscalls_, legacy = legacy_,
                                   location](int fd, uint32_t events) {
    if ((events & EPOLLIN) == 0) {
      LOG(WARNING) << fmt::format(
          "Wrong epoll event for fence fd={} events=0x{:x}. Notifying listeners with unknown error.", fd, events);
      // The listener still gets an answer, so that nobody waits for a fence that reported
      // something else.
      return listener(UnknownError(fmt::format("Got wrong events=0x{:x} for fence fd={}", events, fd)));
    }
    const FenceState state = ReadState(*syscalls, held.get(), legacy);
    if (!state)
      LOG(ERROR) << "Fence fd=" << fd << " is readable but not signaled; listener of "
                 << fmt::format("[{}:{}]", location.file, location.line);
    // A fence that is readable but still pending is reported as an unknown error, because the
    // listener takes a status and not an empty state.
    listener(state ? *state : UnknownSignalStatus());
  });
}

}  // namespace rezaz
