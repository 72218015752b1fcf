#pragma once

#include <functional>
#include <optional>
#include <ostream>
#include <thread>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/fabric/graph/graph_runner_work_queue.h"

namespace rezaz {

// One pool, one heap: the highest priority first, then what has waited longest. The simple alternative to the
// deferring queue. Work that waits behind a worker enters the heap when that one is back in Pop, and any worker may
// then get it; sooner, the others would only take it out and put it back for as long as it has to wait.
class GraphRunnerPriorityQueue : public GraphRunnerWorkQueue {
 public:
  struct Entry {
    NodeInputGroupHolder* holder;
    std::thread::id run_on_thread;
    Time enqueue_time;
  };

  using Comparator = std::function<bool(const Entry&, const Entry&)>;  // whether the first ranks below the second
  static bool RanksBelow(const Entry& a, const Entry& b);

  explicit GraphRunnerPriorityQueue(Comparator comparator = RanksBelow);

  void Push(NodeInputGroupHolder* holder, std::thread::id run_on_thread, bool push_front) override;
  NodeInputGroupHolder* TryPop(const std::optional<ThreadConfig>& pool, std::thread::id* run_on_thread) override;
  NodeInputGroupHolder* Pop(const std::optional<ThreadConfig>& pool, std::thread::id* run_on_thread) override;
  void Stop() override;
  void Reset() override;
  void RegisterThread(const ThreadConfig& pool, std::thread::id thread) override {}
  bool IsEmpty(const std::optional<ThreadConfig>& pool) override;
  absl::flat_hash_map<ThreadConfig, int32_t> GetThreadConfigurations(const ProcessingGraph& graph) override;
  void DumpQueuedNodeInputGroups(std::ostream& out) override;
  void DumpScheduling(std::ostream& out, const NodeInputGroupHolder& holder) override;
  void SetPerformanceAnalyzer(CpaHandle analyzer) override {}

 private:
  // What waits behind that worker, or behind any.
  void Admit(std::optional<std::thread::id> worker) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  NodeInputGroupHolder* PopLocked(std::thread::id* run_on_thread) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const Comparator comparator_;
  Mutex mutex_;
  CondVar work_cv_;                                   // for the workers of the pool that is served
  CondVar stop_cv_;                                   // for those of other pools
  std::vector<Entry> queue_ ABSL_GUARDED_BY(mutex_);  // a heap
  std::vector<Entry> serialized_ ABSL_GUARDED_BY(mutex_);
  Time last_enqueue_time_ ABSL_GUARDED_BY(mutex_);
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
