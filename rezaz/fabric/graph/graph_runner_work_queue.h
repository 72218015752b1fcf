#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <thread>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/fabric/graph/scheduling_params.h"

namespace rezaz {

class NodeInputGroupHolder;
class ProcessingGraph;

// Where ready input groups wait for a worker. Work may be meant for one thread; the empty id means any.
class GraphRunnerWorkQueue {
 public:
  virtual ~GraphRunnerWorkQueue() = default;

  // From any thread. The holder is not owned.
  virtual void Push(NodeInputGroupHolder* holder, std::thread::id run_on_thread, bool push_front) = 0;

  // Null: nothing there. Without a pool: from any. run_on_thread, unless null, gets the thread given to Push.
  virtual NodeInputGroupHolder* TryPop(const std::optional<ThreadConfig>& pool, std::thread::id* run_on_thread) = 0;
  virtual NodeInputGroupHolder* Pop(const std::optional<ThreadConfig>& pool,
                                    std::thread::id* run_on_thread) = 0;  // waits

  virtual void Stop() = 0;                                                            // Pop does not wait from now on
  virtual void Reset() = 0;                                                           // for a new set of workers
  virtual void RegisterThread(const ThreadConfig& pool, std::thread::id thread) = 0;  // each worker, before it pops

  // With a pool: whether there is nothing for the calling worker.
  virtual bool IsEmpty(const std::optional<ThreadConfig>& pool) = 0;

  // How many workers the runner is to start for each pool.
  virtual absl::flat_hash_map<ThreadConfig, int32_t> GetThreadConfigurations(const ProcessingGraph& graph) = 0;

  // For the graph state report.
  virtual void DumpQueuedNodeInputGroups(std::ostream& out) = 0;
  virtual void DumpScheduling(std::ostream& out, const NodeInputGroupHolder& holder) = 0;

  // While no worker runs.
  virtual void SetPerformanceAnalyzer(CpaHandle analyzer) = 0;
  virtual void SetThreadPool(ThreadPool* thread_pool) {}  // of the session that takes the graph over
};

}  // namespace rezaz
