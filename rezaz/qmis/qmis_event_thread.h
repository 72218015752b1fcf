// The thread behind QmisClientWithEventThread. Handlers of events and of the watchdog run on it; they neither add nor
// remove clients, nor stop it.
#pragma once

#include <poll.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/device/poll_interrupt.h"
#include "rezaz/qmis/event_watchdog.h"

namespace rezaz {

class QmisClientWithEventThread;

// Receives the events of its clients' devices. Runs while it has clients.
class QmisEventThread {
 public:
  QmisEventThread(std::unique_ptr<PollInterrupt> poll_interrupt, std::string name, Priority priority,
                  std::unique_ptr<SyscallInterface> syscalls);
  virtual ~QmisEventThread();

  virtual void AddQmisClientToThread(QmisClientWithEventThread* client);
  virtual void RemoveQmisClientFromThread(QmisClientWithEventThread* client);  // waits for a running handler
  virtual bool IsHandlingClient(const QmisClientWithEventThread* client) const;
  virtual bool IsRunning() const;
  virtual std::shared_ptr<EventWatchdog> GetWatchdog() const;
  virtual const std::string& GetName() const;
  virtual void Start();
  virtual void Stop();
  virtual Status AbortPoll();           // the loop looks at its clients and deadlines anew
  virtual Status AbortPollIfRunning();  // takes no lock: handlers call it too
  virtual Status Wait(pollfd* entries, nfds_t count, Duration timeout);  // the last entry is the poll interrupt's

 private:
  void Loop();
  Duration TimeToNextDeadline() ABSL_EXCLUSIVE_LOCKS_REQUIRED(clients_mutex_);
  void Dispatch(QmisClientWithEventThread& client) ABSL_EXCLUSIVE_LOCKS_REQUIRED(clients_mutex_);

  const std::unique_ptr<PollInterrupt> poll_interrupt_;
  const std::string name_;
  const Priority priority_;
  const std::unique_ptr<SyscallInterface> syscalls_;
  const std::shared_ptr<EventWatchdog> watchdog_;
  std::atomic<bool> running_ = false;

  // Locks nest in the order in which they stand here.
  Mutex membership_mutex_;  // makes a change of the clients one step with starting or stopping
  Mutex thread_mutex_;
  std::thread thread_ ABSL_GUARDED_BY(thread_mutex_);
  mutable Mutex clients_mutex_;  // held while a handler runs
  absl::flat_hash_set<QmisClientWithEventThread*> clients_ ABSL_GUARDED_BY(clients_mutex_);
  bool watchdog_in_use_ ABSL_GUARDED_BY(clients_mutex_) = false;
};

}  // namespace rezaz
