/*
 * Runs one thread that polls the devices of all its clients together with an interrupt descriptor,
 * and passes each event it dequeues to the handler of its client. Adding a client starts the
 * thread if needed, and removing the last one stops and joins it; other changes interrupt the poll
 * so that the loop rebuilds its list. The loop holds clients_mutex_ while it copies the clients
 * and while it dispatches, but not while it sleeps in the poll.
 */
#include "rezaz/qmis/qmis_event_thread.h"

#include <pthread.h>

#include <cstring>
#include <utility>
#include <vector>

#include "rezaz/qmis/qmis_client_with_event_thread.h"

namespace rezaz {
namespace {

constexpr std::string_view kNamePrefix = "QmEv:";
constexpr size_t kMaxThreadNameLength = 15;
// The loop also tests device entries against this mask. They ask for POLLIN alone, but poll
// reports POLLERR unasked, so a device in error is dequeued too.
constexpr short kReadyEvents = POLLIN | POLLPRI | POLLERR | POLLRDNORM;

std::string MakeThreadName(const std::string& given) {
  CHECK(!given.empty()) << "QmisEventThread requires a thread_name to be provided.";
  // 15 - 5 = 10 characters remain for the given name: "camera_front" becomes "QmEv:camera_fro".
  // Linux allows 16 bytes for a thread name, the terminating zero included.
  constexpr size_t kRoom = kMaxThreadNameLength - kNamePrefix.size();
  std::string name = std::string(kNamePrefix) + given.substr(0, kRoom);
  if (given.size() > kRoom) {
    LOG(WARNING) << "QmisEventThread: Thread name " << given << " has length " << given.size()
                 << " QmisEventThread names are restricted to " << kRoom
                 << " characters. Name will be truncated to: " << name;
  }
  return name;
}

}  // namespace

// The watchdog gets the shortened name from name_, which therefore has to stay declared before
// watchdog_.
QmisEventThread::QmisEventThread(std::unique_ptr<PollInterrupt> poll_interrupt, std::string name, Priority priority,
                                 std::unique_ptr<SyscallInterface> syscalls)
    : poll_interrupt_(std::move(poll_interrupt)),
      name_(MakeThreadName(name)),
      priority_(priority),
      syscalls_(std::move(syscalls)),
      watchdog_(std::make_shared<EventWatchdog>(name_)) {
  CHECK(poll_interrupt_ != nullptr) << "Provided PollInterrupt is nullptr.";
  CHECK(poll_interrupt_->GetDevicePlatformType() == Device::DevicePlatformType::kReal)
      << "Mock or fake PollInterrupt provided to QmisEventThread.";
  CHECK(poll_interrupt_->GetFd() >= 0) << "PollInterrupt contains invalid file descriptor.";
}

QmisEventThread::~QmisEventThread() {
  // The loop uses the members that are about to go, and destroying a std::thread that is still
  // joinable would terminate the process.
  QmisEventThread::Stop();
  for (const QmisClientWithEventThread* client : clients_) {
    LOG(ERROR) << client->GetInstanceName()
               << " failed to discard their EventThreadHandle properly for QmisEventThread " << name_;
  }
}

void QmisEventThread::AddQmisClientToThread(QmisClientWithEventThread* client) {
  CHECK(client != nullptr) << "Null QmisClientWithEventThread pointer provided to QmisEventThread.";
  CHECK(client->handlers_.event_handler)
      << "Empty event_handler provided to QmisEventThread for QmisClientWithEventThread " << client->GetDeviceName();
  const MutexLock membership_lock(membership_mutex_);
  {
    const MutexLock lock(clients_mutex_);
    // Adding a client twice changes nothing.
    if (!clients_.insert(client).second) return;
    // Stays set once a client with a watchdog has joined, even after that client leaves.
    watchdog_in_use_ |= client->watchdog_enabled_;
  }
  // The client is in the set by now, so a loop woken here finds it in its next copy. Without the
  // interrupt a running loop could sleep on with the old list.
  if (const Status status = AbortPollIfRunning(); !status.ok())
    LOG(INFO) << "AbortPoll failed during call to AddQmisClientToThread: " << status;
  Start();
}

void QmisEventThread::RemoveQmisClientFromThread(QmisClientWithEventThread* client) {
  const MutexLock membership_lock(membership_mutex_);
  {
    const MutexLock lock(clients_mutex_);
    // A handler runs with clients_mutex_ held, so once the client is erased none of its handlers
    // is running and none will start.
    if (clients_.erase(client) == 0) return;
    watchdog_->RemoveClient(client);
    LOG(INFO) << name_ << " Removed " << client->GetInstanceName() << " from event thread";
    if (!clients_.empty()) return AbortPollIfRunning().IgnoreError();
  }
  // Outside clients_mutex_, because the loop needs that lock to finish and the join would wait for
  // ever. membership_mutex_ is still held: otherwise a client added just now would find the old
  // thread joinable, start none, and be left without one.
  Stop();
}

bool QmisEventThread::IsHandlingClient(const QmisClientWithEventThread* client) const {
  const MutexLock lock(clients_mutex_);
  return clients_.contains(client);
}

bool QmisEventThread::IsRunning() const { return running_; }

std::shared_ptr<EventWatchdog> QmisEventThread::GetWatchdog() const { return watchdog_; }

const std::string& QmisEventThread::GetName() const { return name_; }

void QmisEventThread::Start() {
  const MutexLock lock(thread_mutex_);
  if (thread_.joinable()) return;
  // Set before the thread exists, or its loop could read false and end at once.
  running_ = true;
  thread_ = std::thread([this] { Loop(); });
}

void QmisEventThread::Stop() {
  const MutexLock lock(thread_mutex_);
  if (!thread_.joinable()) return;
  // Cleared before the interrupt, so that the woken loop sees it and does not go back to polling.
  running_ = false;
  if (const Status status = AbortPoll(); !status.ok() && status.code() != StatusCode::kFailedPrecondition)
    LOG(WARNING) << name_ << " failed to abort event dequeue.";
  thread_.join();
  // After the join, when the loop can no longer use the watchdog.
  watchdog_->Clear();
}

Status QmisEventThread::AbortPoll() { return poll_interrupt_->Interrupt(); }

Status QmisEventThread::AbortPollIfRunning() { return running_ ? AbortPoll() : OkStatus(); }

Status QmisEventThread::Wait(pollfd* entries, nfds_t count, Duration timeout) {
  CHECK(count > 0) << "Expected at least 1 poll entry for PollInterrupt.";
  // A reference, so that revents below is what the poll wrote.
  const pollfd& interrupt = entries[count - 1];
  CHECK(interrupt.fd == poll_interrupt_->GetFd()) << "Unexpected poll entry where PollInterrupt is expected";
  const int ready = syscalls_->PollUninterrupted(entries, count, timeout);
  if (ready < 0) return StatusFromErrno(syscalls_->Errno(), "Wait error");
  if (ready == 0) return DeadlineExceededError("Wait timed out");
  // The interrupt wins over devices that became ready in the same poll. Nothing has been dequeued
  // from them, so the next poll reports them again.
  if (interrupt.revents == 0) return OkStatus();
  // Without the reset the descriptor would stay ready and each later poll would return at once.
  return poll_interrupt_->Reset() ? AbortedError("Call to Wait was aborted")
                                  : InternalError("PollInterrupt was interrupted, but failed to reset to usable state");
}

void QmisEventThread::Loop() {
  LOG(INFO) << name_ << " event thread is starting . . .";
  if (const int error = pthread_setname_np(pthread_self(), name_.c_str()); error != 0) {
    LOG(WARNING) << "QmisEventThread: couldn't set event thread name to " << name_ << ": " << std::strerror(error)
                 << "(" << error << ")";
  }
  ApplyThreadSchedule(CreateThreadScheduleForPriority(priority_));

  std::vector<pollfd> entries;
  std::vector<QmisClientWithEventThread*> polled;  // by the index of their entries
  while (running_) {
    Duration timeout;
    {
      const MutexLock lock(clients_mutex_);
      timeout = TimeToNextDeadline();
      // Copied so that the poll can run without the lock. With two clients, entries 0 and 1 belong
      // to polled 0 and 1, and entry 2 is the interrupt that Wait expects last.
      polled.assign(clients_.begin(), clients_.end());
      entries.clear();
      for (const QmisClientWithEventThread* client : polled)
        entries.push_back({.fd = client->device().GetFd(), .events = POLLIN});
    }
    entries.push_back({.fd = poll_interrupt_->GetFd(), .events = kReadyEvents});

    const Status status = Wait(entries.data(), entries.size(), timeout);
    if (!status.ok()) {
      if (!IsDeadlineExceeded(status) && status.code() != StatusCode::kAborted)
        LOG_EVERY_N_SEC(ERROR, 1) << name_ << " event dequeue error: " << status;
      // A timeout or an interrupt leads back here too, to check running_ and compute the deadline
      // afresh.
      continue;
    }
    const MutexLock lock(clients_mutex_);
    for (size_t i = 0; i < polled.size(); ++i) {
      // The client may have been removed, and even destroyed, during the poll; its pointer is used
      // only if it is still in the set.
      if ((entries[i].revents & kReadyEvents) != 0 && clients_.contains(polled[i])) Dispatch(*polled[i]);
    }
  }
  LOG(INFO) << name_ << " event thread is ending . . .";
}

Duration QmisEventThread::TimeToNextDeadline() {
  const std::optional<Time> deadline = watchdog_in_use_ ? watchdog_->GetNextDeadline() : std::nullopt;
  // Deadlines are on the boot clock: one at 5 s, seen at 3 s, gives a wait of 2 s. Without one,
  // only a device or the interrupt ends the wait.
  return deadline ? *deadline - FromUnixNanos(GetCurrentBootTimeNanos()) : InfiniteDuration();
}

void QmisEventThread::Dispatch(QmisClientWithEventThread& client) {
  const StatusOr<QmisEvent> event = client.EventDequeue();
  if (!event.ok()) {
    if (event.status().code() == StatusCode::kNotFound) return;  // another thread took it
    LOG(ERROR) << name_ << ": DirectEventDequeue for QmisClient " << client.GetDeviceName()
               << " returned error: " << event.status();
    return;
  }
  const Status handled = client.handlers_.event_handler(*event);
  // The watchdog hears of the event after the handler has returned, whether or not that succeeded.
  if (client.watchdog_enabled_) watchdog_->OnEvent(&client, event->id);
  if (!handled.ok())
    LOG(ERROR) << name_ << ": Event handler error for QmisClient " << client.GetDeviceName() << ":" << handled;
}

}  // namespace rezaz
