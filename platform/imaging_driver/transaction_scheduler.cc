#include "platform/imaging_driver/transaction_scheduler.h"

#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "platform/imaging_driver/device_node.h"
#include "platform/imaging_driver/pacer.h"

namespace imaging_driver {
namespace {

// A caller notes the id of its transaction after the submission has returned; the answer must not overtake that.
constexpr std::chrono::microseconds kLeastCompletionDelay(200);

bool WaitsForFence(const PendingTransaction& transaction) {
  std::vector<int> fds;
  transaction.AddPendingFences(fds);
  return !fds.empty();
}

}  // namespace

TransactionScheduler::TransactionScheduler(EventTable& events)
    : events_(events), wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

TransactionScheduler::~TransactionScheduler() { Stop(); }

void TransactionScheduler::Stop() {
  {
    const platform::MutexLock lock(mutex_);
    stopped_ = true;
  }
  eventfd_write(wake_.get(), 1);
  if (fence_thread_.joinable()) fence_thread_.join();
}

int TransactionScheduler::Submit(DeviceNode& node, int client, qmis_transaction_info& info) {
  if (!node.AcceptsIo()) return -ENODEV;
  const auto transaction = std::make_shared<PendingTransaction>(node, client, next_id_++);
  if (const int error = transaction->Load(info); error != 0) return error;

  DueList due;
  {
    const platform::MutexLock lock(mutex_);
    const EventOccurrence latest = events_.Latest(info.trigger_event_id);
    info.trigger_event_count = latest.count;
    info.trigger_event_time_ns = latest.time_ns;
    if (const int error = transaction->Arm(events_); error != 0) return error;
    info.transaction_id = transaction->id();
    transaction->HandOverFences(info);
    waiting_.emplace(transaction->id(), transaction);
    if (!Evaluate(transaction, due) && WaitsForFence(*transaction)) WakeFenceThread();
  }
  for (const Due& entry : due) StartAtSubmission(entry);
  return 0;
}

int TransactionScheduler::Cancel(int client, int64_t id) {
  DueList due;
  {
    const platform::MutexLock lock(mutex_);
    const auto found = waiting_.find(id);
    if (found == waiting_.end() || found->second->client() != client) return -ENOENT;
    Retire(found->second, -ECANCELED, due);
  }
  Start(due);
  return 0;
}

void TransactionScheduler::Raise(uint64_t event_id, std::span<const std::byte> payload,
                                 std::optional<std::chrono::nanoseconds> time) {
  DueList due;
  {
    Wakeups wakeups;
    due = Queue(event_id, payload, wakeups, time);
  }
  Start(due);
}

TransactionScheduler::DueList TransactionScheduler::Queue(uint64_t event_id, std::span<const std::byte> payload,
                                                          Wakeups& wakeups,
                                                          std::optional<std::chrono::nanoseconds> time) {
  DueList due;
  const platform::MutexLock lock(mutex_);
  const std::optional<EventOccurrence> occurrence = events_.Post(event_id, payload, wakeups, time);
  if (!occurrence) return due;
  for (const TransactionPtr& transaction : Waiting([&](const auto& t) { return t.WaitsFor(event_id); })) {
    if (transaction->OnEvent(event_id, occurrence->count)) Evaluate(transaction, due);
  }
  return due;
}

void TransactionScheduler::SetControls(int client, std::span<const qmis_event_control> controls) {
  DueList due;
  {
    const platform::MutexLock lock(mutex_);
    for (const uint64_t withdrawn : events_.SetControls(client, controls)) {
      CancelIf([&](const auto& t) { return t.WaitsFor(withdrawn); }, due);
    }
  }
  Start(due);
}

void TransactionScheduler::CloseClient(const DeviceNode& node, int client) {
  const uint64_t cleanup_event = qmis_event_id(0, node.description().id, QMIS_CODE_CLEANUP);
  std::vector<TransactionPtr> cleanups;
  {
    const platform::MutexLock lock(mutex_);
    cleanups = Waiting([&](const auto& t) { return t.client() == client && t.WaitsFor(cleanup_event); });
    for (const TransactionPtr& cleanup : cleanups) waiting_.erase(cleanup->id());
  }
  for (const TransactionPtr& cleanup : cleanups) RunAndComplete(*cleanup);

  DueList due;
  {
    const platform::MutexLock lock(mutex_);
    CancelIf([&](const auto& t) { return t.client() == client; }, due);
    for (const uint64_t withdrawn : events_.RemoveClient(client)) {
      CancelIf([&](const auto& t) { return t.WaitsFor(withdrawn); }, due);
    }
  }
  Start(due);
}

size_t TransactionScheduler::CountWaiting(int client) const {
  const platform::MutexLock lock(mutex_);
  return Waiting([&](const auto& t) { return t.client() == client; }).size();
}

bool TransactionScheduler::Evaluate(const TransactionPtr& transaction, DueList& due) {
  if (!waiting_.contains(transaction->id())) return false;
  const PendingTransaction::Readiness readiness = transaction->Evaluate();
  if (readiness == PendingTransaction::Readiness::kWaiting) return false;
  if (transaction->repeats()) {
    due.push_back({transaction});
  } else {
    Retire(transaction, readiness == PendingTransaction::Readiness::kReady ? 0 : transaction->trigger_error(), due);
  }
  return true;
}

// Nested transactions only serve their parent's trigger, and end with its waiting.
void TransactionScheduler::Retire(TransactionPtr transaction, int error, DueList& due) {
  if (waiting_.erase(transaction->id()) == 0) return;
  due.push_back({transaction, error});
  if (WaitsForFence(*transaction)) WakeFenceThread();  // so that it lets go of them
  for (const int64_t id : transaction->nested_ids()) {
    const auto nested = waiting_.find(id);
    if (nested != waiting_.end() && nested->second->client() == transaction->client()) {
      Retire(nested->second, -ECANCELED, due);
    }
  }
}

void TransactionScheduler::CancelIf(const std::function<bool(const PendingTransaction&)>& matches, DueList& due) {
  for (const TransactionPtr& transaction : Waiting(matches)) Retire(transaction, -ECANCELED, due);
}

std::vector<TransactionScheduler::TransactionPtr> TransactionScheduler::Waiting(
    const std::function<bool(const PendingTransaction&)>& matches) const {
  std::vector<TransactionPtr> found;
  for (const auto& [id, transaction] : waiting_) {
    if (matches(*transaction)) found.push_back(transaction);
  }
  return found;
}

// A block runs the entries inside the submission. An I2C device, whose lists wait for milliseconds, uses its worker.
void TransactionScheduler::StartAtSubmission(const Due& due) {
  const TransactionPtr& transaction = due.transaction;
  DeviceNode& node = transaction->node();
  const auto run = [this, due, answer = AnnounceAnswer()] {
    IoResults results;
    const int error = due.error != 0 ? due.error : due.transaction->Run(results);
    due.transaction->node().worker().RunAt(
        BootTime() + kLeastCompletionDelay,
        [this, due, answer, error, results = std::move(results)] { Complete(*due.transaction, error, results); });
  };
  if ((node.description().type == DeviceType::kI2c && !transaction->runs_on_the_spot()) ||
      transaction->delay().count() > 0) {
    node.worker().RunAt(BootTime() + transaction->delay(), run);
  } else {
    run();
  }
}

// All entries that belong to this moment run before the first answer can trigger further ones.
void TransactionScheduler::Start(const DueList& due) {
  std::vector<std::pair<Due, IoResults>> ended;
  for (const auto& [transaction, error] : due) {
    if (error != 0) {
      ended.push_back({{transaction, error}, {}});
    } else if (transaction->runs_on_the_spot()) {
      IoResults results;
      const int run_error = transaction->Run(results);
      ended.push_back({{transaction, run_error}, std::move(results)});
    }
  }
  for (const auto& [end, results] : ended) Complete(*end.transaction, end.error, results);
  for (const auto& [transaction, error] : due) {
    if (error != 0 || transaction->runs_on_the_spot()) continue;
    transaction->node().worker().RunAt(BootTime() + transaction->delay(),
                                       [this, transaction] { RunAndComplete(*transaction); });
  }
}

void TransactionScheduler::RunAndComplete(const PendingTransaction& transaction) {
  IoResults results;
  const int error = transaction.Run(results);
  Complete(transaction, error, results);
}

void TransactionScheduler::Complete(const PendingTransaction& transaction, int error, const IoResults& results) {
  if (const uint64_t event_id = transaction.EmittedEvent(error); event_id != 0) {
    Raise(event_id, results.EventPayload(transaction.id(), error));
  }
  transaction.SignalFences(error);
}

void TransactionScheduler::WakeFenceThread() {
  if (!stopped_ && !fence_thread_.joinable()) fence_thread_ = std::thread([this] { WatchFences(); });
  eventfd_write(wake_.get(), 1);
}

void TransactionScheduler::WatchFences() {
  pthread_setname_np(pthread_self(), "SimFences");
  while (true) {
    DueList due;
    std::vector<TransactionPtr> watched;  // keeps their descriptors open during the wait
    std::vector<int> fds = {wake_.get()};
    {
      const platform::MutexLock lock(mutex_);
      if (stopped_) return;
      for (const TransactionPtr& transaction : Waiting(WaitsForFence)) Evaluate(transaction, due);
      watched = Waiting(WaitsForFence);
      for (const TransactionPtr& transaction : watched) transaction->AddPendingFences(fds);
    }
    Start(std::exchange(due, {}));

    std::vector<pollfd> entries;
    for (const int fd : fds) entries.push_back({.fd = fd, .events = POLLIN, .revents = 0});
    poll(entries.data(), entries.size(), -1);
    eventfd_t ignored = 0;
    eventfd_read(wake_.get(), &ignored);
  }
}

}  // namespace imaging_driver
