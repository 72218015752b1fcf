#include "rezaz/qmis/fd_event_relay.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {
namespace {

constexpr uint64_t kStopEvent = 1;
constexpr int kMaxEventsPerWait = 32;

Status NotRegistered(int fd) { return NotFoundError(StrCat("fd=", fd, " not registered")); }

}  // namespace

struct SharedFd::Owner {
  const int fd;
  ~Owner() { close(fd); }
};

SharedFd::SharedFd(int fd) : owner_(fd >= 0 ? std::make_shared<const Owner>(fd) : nullptr) {}

int SharedFd::get() const { return owner_ != nullptr ? owner_->fd : -1; }

// All that the relay's thread touches.
class FdEventRelay::Registry {
 public:
  explicit Registry(std::shared_ptr<SyscallInterface> syscall)
      : syscall_(std::move(syscall)), epoll_fd_(syscall_->EpollCreate1(EPOLL_CLOEXEC)) {
    CHECK(epoll_fd_ >= 0) << "epoll_create1 failed: " << syscall_->Errno();
  }

  ~Registry() {
    CHECK(monitored_fds_.empty()) << "we are still monitoring " << monitored_fds_.size() << " fds.";
    syscall_->Close(epoll_fd_);
  }

  Status Register(const SharedFd& fd) {
    epoll_event event{.events = EPOLLIN | EPOLLONESHOT};
    {
      const MutexLock lock(mutex_);
      if (!monitored_fds_.try_emplace(fd.get(), Entry{.holder = fd, .serial = ++last_serial_}).second) {
        return AlreadyExistsError(StrCat("fd=", fd.get(), " is already monitored"));
      }
      event.data.u64 = uint64_t{last_serial_} << 32 | static_cast<uint32_t>(fd.get());
    }
    if (syscall_->EpollCtl(epoll_fd_, EPOLL_CTL_ADD, fd.get(), &event) == 0) return OkStatus();
    const int error = syscall_->Errno();
    Take(fd.get());
    return StatusFromErrno(error, StrCat("epoll_ctl(ADD) did not return success: ", error));
  }

  Status AddListener(int fd, Listener listener) {
    uint32_t events = 0;
    {
      const MutexLock lock(mutex_);
      const auto found = monitored_fds_.find(fd);
      if (found == monitored_fds_.end()) return NotRegistered(fd);
      if (!found->second.signaled) {
        found->second.listeners.push_back(std::move(listener));
        return OkStatus();
      }
      events = found->second.events;
    }
    listener(fd, events);
    return OkStatus();
  }

  Status Unregister(int fd) {
    const std::optional<Entry> entry = Take(fd);
    if (!entry) return NotRegistered(fd);
    const int ret = syscall_->EpollCtl(epoll_fd_, EPOLL_CTL_DEL, fd, nullptr);
    CHECK(ret == 0) << "epoll_ctl(DEL, " << fd << ") did not return success: " << syscall_->Errno();
    return OkStatus();
  }

  // With a serial, only for that registration: the number may have been closed and given out again since it fired.
  void NotifyListeners(int fd, uint32_t events, std::optional<uint32_t> serial = std::nullopt) {
    std::vector<Listener> listeners;
    {
      const MutexLock lock(mutex_);
      const auto found = monitored_fds_.find(fd);
      if (found == monitored_fds_.end()) return;
      Entry& entry = found->second;
      if (entry.signaled || serial.value_or(entry.serial) != entry.serial) return;
      entry.signaled = true;
      entry.events = events;
      listeners.swap(entry.listeners);
    }
    for (const Listener& listener : listeners) listener(fd, events);
  }

  void Run() {
    ApplyThreadSchedule(kSchedRealtimePriority);
    std::array<epoll_event, kMaxEventsPerWait> events;
    while (!stop_) {
      const int ret =
          syscall_->Uninterrupted([&] { return syscall_->EpollWait(epoll_fd_, events.data(), events.size(), -1); });
      CHECK(ret > 0) << "epoll_wait failed: " << syscall_->Errno();
      for (const epoll_event& event : std::span(events).first(ret)) {
        NotifyListeners(static_cast<int32_t>(event.data.u64), event.events,
                        static_cast<uint32_t>(event.data.u64 >> 32));
      }
    }
  }

  void RequestStop() { stop_ = true; }

 private:
  struct Entry {
    SharedFd holder;
    uint32_t serial = 0;
    std::vector<Listener> listeners = {};
    uint32_t events = 0;
    bool signaled = false;
  };

  // What the listeners hold is destroyed by the caller, without the lock.
  std::optional<Entry> Take(int fd) {
    const MutexLock lock(mutex_);
    auto node = monitored_fds_.extract(fd);
    return node.empty() ? std::nullopt : std::optional(std::move(node.mapped()));
  }

  const std::shared_ptr<SyscallInterface> syscall_;
  const int epoll_fd_;
  std::atomic<bool> stop_ = false;
  Mutex mutex_;
  absl::flat_hash_map<int, Entry> monitored_fds_ ABSL_GUARDED_BY(mutex_);
  uint32_t last_serial_ ABSL_GUARDED_BY(mutex_) = 0;
};

FdEventRelay::FdEventRelay(std::shared_ptr<SyscallInterface> syscalls)
    : syscall_(std::move(syscalls)), event_relay_(std::make_shared<Registry>(syscall_)) {
  const int stop_eventfd = syscall_->EventFd(EFD_CLOEXEC);
  CHECK_GE(stop_eventfd, 0) << "eventfd failed with: " << syscall_->Errno();
  stop_eventfd_ = SharedFd(stop_eventfd);
  CHECK_EQ(event_relay_->Register(stop_eventfd_), OkStatus());
  thread_ = std::thread([registry = event_relay_] { registry->Run(); });
}

FdEventRelay::~FdEventRelay() {
  event_relay_->RequestStop();
  CHECK_EQ(syscall_->Write(stop_eventfd_.get(), &kStopEvent, sizeof(uint64_t)), ssize_t{sizeof(uint64_t)});
  if (thread_.get_id() == std::this_thread::get_id()) {
    thread_.detach();
  } else {
    thread_.join();
  }
  CHECK_EQ(Unregister(stop_eventfd_, UnregisterBehavior::kIgnorePendingListeners), OkStatus());
}

Status FdEventRelay::Register(const SharedFd& fd) { return event_relay_->Register(fd); }

Status FdEventRelay::AddListener(const SharedFd& fd, Listener listener) {
  return event_relay_->AddListener(fd.get(), std::move(listener));
}

Status FdEventRelay::Unregister(const SharedFd& fd, UnregisterBehavior behavior) {
  if (behavior == UnregisterBehavior::kCallPendingListeners) event_relay_->NotifyListeners(fd.get(), EPOLLIN);
  return event_relay_->Unregister(fd.get());
}

}  // namespace rezaz
