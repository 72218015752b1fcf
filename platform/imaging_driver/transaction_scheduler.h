// Holds the transactions of all simulated devices until their triggers fire, then runs them and tells of their end.
// Every event passes through it, since a transaction of one device may wait for an event of any other.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/pending_transaction.h"
#include "platform/imaging_driver/qmis_uapi.h"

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
  // The lock of the raising node may be handed in; it is given up once the event is queued.
  void Raise(uint64_t event_id, std::span<const std::byte> payload = {}, std::unique_lock<std::mutex> node_lock = {});

  // Withdrawing an interrupt cancels the transactions that wait for it.
  void SetControls(int client, std::span<const qmis_event_control> controls);

  // Runs the client's clean-up transactions, cancels its others and takes it out of the event table.
  void CloseClient(const DeviceNode& node, int client);

  size_t CountWaiting(int client) const;
  void Stop();  // no fence triggers anything afterwards

 private:
  using TransactionPtr = std::shared_ptr<PendingTransaction>;

  // A transaction whose waiting is over.
  struct Due {
    TransactionPtr transaction;
    int error = 0;  // it ends with this, unrun
  };
  using DueList = std::vector<Due>;

  // With mutex_ held.
  bool Evaluate(const TransactionPtr& transaction, DueList& due);  // false: it stays as it is
  void Retire(TransactionPtr transaction, int error, DueList& due);
  void CancelIf(const std::function<bool(const PendingTransaction&)>& matches, DueList& due);
  std::vector<TransactionPtr> Waiting(const std::function<bool(const PendingTransaction&)>& matches) const;
  void WakeFenceThread();

  void StartAtSubmission(const Due& due);
  void Start(const DueList& due);
  void RunAndComplete(const PendingTransaction& transaction);
  void Complete(const PendingTransaction& transaction, int error, const IoResults& results);
  void WatchFences();

  EventTable& events_;
  std::atomic<int64_t> next_id_ = 1;
  const Descriptor wake_;  // an eventfd that ends the fence thread's wait

  mutable std::mutex mutex_;                   // guards the members below; taken before the event table's
  std::map<int64_t, TransactionPtr> waiting_;  // by id, which is the order of submission
  bool stopped_ = false;
  std::thread fence_thread_;  // started for the first transaction that waits for a fence
};

}  // namespace imaging_driver
