#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <ostream>
#include <thread>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/graph/graph_runner_work_queue.h"
#include "rezaz/fabric/graph/scheduling_configuration.h"
#include "rezaz/fabric/graph/threads_configuration.h"

namespace rezaz {

class ScheduleGroup;
class TimeDomain;

// The request that a frame of a time domain belongs to, or will belong to; empty: not known.
using FindRequestId = std::function<std::optional<uint32_t>(const std::shared_ptr<TimeDomain>&, int64_t frame_number)>;

// The run queue of a session: a pool of workers for each thread configuration that the graph's input groups ask for.
// Few workers are awake while they keep up; ScheduleGroup has the rules. Thread-safe.
class GraphRunnerDeferringWorkQueue : public GraphRunnerWorkQueue {
 public:
  // Serves the holders of this graph, which is finalised, and no others.
  GraphRunnerDeferringWorkQueue(std::shared_ptr<const GraphRunnerScheduleTranslator> translator,
                                SchedulingThreadsConfig config, const ProcessingGraph& graph, ThreadPool* thread_pool,
                                FindRequestId find_request_id,  // may be empty
                                CpaHandle analyzer);
  ~GraphRunnerDeferringWorkQueue() override;

  void Push(NodeInputGroupHolder* holder, std::thread::id run_on_thread, bool push_front) override;
  NodeInputGroupHolder* TryPop(const std::optional<ThreadConfig>& pool, std::thread::id* run_on_thread) override;
  NodeInputGroupHolder* Pop(const std::optional<ThreadConfig>& pool, std::thread::id* run_on_thread) override;
  void Stop() override;
  void Reset() override;
  void RegisterThread(const ThreadConfig& pool, std::thread::id thread) override;
  bool IsEmpty(const std::optional<ThreadConfig>& pool) override;
  absl::flat_hash_map<ThreadConfig, int32_t> GetThreadConfigurations(const ProcessingGraph& graph) override;
  void DumpQueuedNodeInputGroups(std::ostream& out) override;
  void DumpScheduling(std::ostream& out, const NodeInputGroupHolder& holder) override;
  void SetPerformanceAnalyzer(CpaHandle analyzer) override;
  void SetThreadPool(ThreadPool* thread_pool) override;

 private:
  // Where and how a holder is queued.
  struct Placement {
    ScheduleGroup* group;
    PushToQueueMode push_mode;
    bool short_duration;
  };

  ScheduleGroup* FindGroup(const ThreadConfig& pool) const;  // null: the graph has no such pool
  ScheduleGroup& GetGroup(const ThreadConfig& pool) const;   // fatal instead
  NodeInputGroupHolder* PopFromAnyPool(std::thread::id* run_on_thread);

  const std::shared_ptr<const GraphRunnerScheduleTranslator> translator_;
  const SchedulingThreadsConfig config_;
  const bool ranked_;  // backlogs are ordered by request
  const FindRequestId find_request_id_;

  // Fixed by the constructor and read without a lock.
  absl::flat_hash_map<ThreadConfig, ThreadPoolSize> thread_configurations_;
  absl::flat_hash_map<ThreadConfig, std::unique_ptr<ScheduleGroup>> schedule_groups_;
  absl::flat_hash_map<const NodeInputGroupHolder*, Placement> placements_;

  // For a Pop without a pool, which the graph runner never asks for: its workers all have one. A push takes the mutex
  // only while somebody waits there.
  std::atomic<int32_t> any_pool_waiters_ = 0;
  Mutex mutex_;  // taken before that of a group
  CondVar any_pool_cv_;
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
