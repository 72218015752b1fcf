// Holds the transactions of all simulated devices until their triggers fire, then runs them and tells of their end.
// Every event passes through it, since a transaction of one device may wait for an event of any other.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/pending_transaction.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

// Thread-safe, and called with no node's lock held. Errors are negative errno values.
class TransactionScheduler {
 public:
  explicit TransactionScheduler(EventTable& events);
  ~TransactionScheduler();

  int Submit(DeviceNode& node, int client, qmis_transaction_info& info);
  int Cancel(int client, int64_t id);  // -ENOENT once it has been triggered

  // Counts and queues the event, runs the transactions with event context on the spot in the order of their submission,
  // and hands the others to their devices' workers.
  void Raise(uint64_t event_id, std::span<const std::byte> payload = {},
             std::optional<std::chrono::nanoseconds> time = {});

  // The two halves of that, for a node that holds its own mutex until the event is queued.
  struct Due {  // a transaction whose waiting is over
    std::shared_ptr<PendingTransaction> transaction;
    int error = 0;  // it ends with this, unrun
  };
  using DueList = std::vector<Due>;
  DueList Queue(uint64_t event_id, std::span<const std::byte> payload, Wakeups& wakeups,
                std::optional<std::chrono::nanoseconds> time = {});
  void Start(const DueList& due);

  // Withdrawing an interrupt cancels the transactions that wait for it.
  void SetControls(int client, std::span<const qmis_event_control> controls);

  // Runs the client's clean-up transactions, cancels its others and takes it out of the event table.
  void CloseClient(const DeviceNode& node, int client);

  size_t CountWaiting(int client) const;
  void Stop();  // no fence triggers anything afterwards

 private:
  using TransactionPtr = std::shared_ptr<PendingTransaction>;

  // False: it stays as it is.
  bool Evaluate(const TransactionPtr& transaction, DueList& due) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Retire(TransactionPtr transaction, int error, DueList& due) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CancelIf(const std::function<bool(const PendingTransaction&)>& matches, DueList& due)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::vector<TransactionPtr> Waiting(const std::function<bool(const PendingTransaction&)>& matches) const
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WakeFenceThread() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  void StartAtSubmission(const Due& due);
  void RunAndComplete(const PendingTransaction& transaction);
  void Complete(const PendingTransaction& transaction, int error, const IoResults& results);
  void WatchFences();

  EventTable& events_;
  std::atomic<int64_t> next_id_ = 1;
  const Descriptor wake_;  // an eventfd that ends the fence thread's wait

  mutable platform::Mutex mutex_;                                      // taken before the event table's
  std::map<int64_t, TransactionPtr> waiting_ ABSL_GUARDED_BY(mutex_);  // by id, which is the order of submission
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
  std::thread fence_thread_;  // started for the first transaction that waits for a fence
};

}  // namespace imaging_driver
