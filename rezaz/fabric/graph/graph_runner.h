#pragma once

#include <atomic>
#include <cstdint>
#include <future>
#include <latch>
#include <memory>
#include <optional>
#include <ostream>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/fabric/debug/graph_state_report.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/graph_runner_work_queue.h"
#include "rezaz/fabric/graph/graph_watchdog.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/graph/running_groups.h"
#include "rezaz/fabric/graph/scheduling_configuration.h"

namespace rezaz {

enum class FlushIntent : uint32_t {
  kFlushAll = 0,
  kFlushCurrent = 1,  // up to the frames that have entered each connector
};

// Runs the ready input groups of a finalised graph on worker threads, under a watchdog. One for each graph; the
// session makes, starts and stops it.
//
// A group that fails, a graph that stands still with requests in flight and a graph that does not drain when it is
// stopped end the process, with a report.
class GraphRunner {
 public:
  // The workers and the watchdog are tasks of thread_pool; shrink_thread_pool allows to park threads that this graph
  // does not need. Profilers and translator may be null. The graph gets a share of the runner.
  static StatusOr<std::shared_ptr<GraphRunner>> Create(
      ProcessingGraph* graph, ThreadPool* thread_pool, bool shrink_thread_pool,
      std::unique_ptr<GraphRunnerWorkQueue> run_queue, CpaHandle performance_analyzer,
      CommonProfilerAdapter* processing_profiler, CommonProfilerAdapter* latency_profiler, AffinityMap affinity_map,
      std::shared_ptr<const GraphConfiguration> graph_configuration,
      std::shared_ptr<const GraphRunnerScheduleTranslator> schedule_translator);
  virtual ~GraphRunner();  // stops the graph

  // When the graph fails to start, the runner runs all the same and has to be stopped.
  Status StartGraph();
  void RecordRequestInjection();  // once for each request, after it entered the graph
  void Flush(FlushIntent intent);
  // Before a flush whose caller may have to wait for a stop: one without a flush then drops what is still in the graph.
  // Holds until the next flush.
  void AnnounceFlush() { flush_is_due_ = true; }
  // Lets the frames in the graph run to their end, as drops with `flush`, then stops the workers and the nodes.
  Status StopGraph(bool flush);
  bool IsRunning() const { return running_; }

  // Only between StopGraph and StartGraph; both also reach the run queue.
  void SetThreadPool(ThreadPool* thread_pool);
  void SetPerformanceAnalyzer(CpaHandle analyzer);

  // Logs what is stuck and writes a report file. from_crash: the process is about to end.
  void GenerateGraphStateReport(std::string_view error, bool from_crash);
  [[noreturn]] void TriggerCrash(std::string_view error);

  // For the graph.
  void OnNodeAndInputBecameReady(NodeInputGroupHolder* holder);
  void OnNodeInputGroupEarlyProcessLimitReached(NodeInputGroupHolder* holder);
  bool HasRunningGroups() const { return !running_groups_.Snapshot().empty(); }

  // For the report.
  const ProcessingGraph& graph() const { return *graph_; }
  const GraphConfiguration& graph_configuration() const { return *graph_configuration_; }
  GraphRunnerWorkQueue* run_queue() const { return run_queue_.get(); }
  void DumpRunningNodes(std::ostream& out) const;

 private:
  using Names = std::set<std::string>;

  // Added to scheduled_group_count_ once a stop has seen the graph done: what becomes ready later is not run.
  static constexpr int64_t kClosed = INT64_MIN / 2;

  explicit GraphRunner(ProcessingGraph* graph);

  // The workers.
  void StartWorkers(const ThreadConfig& config, int32_t count);
  void ThreadFunction(const ThreadConfig& config);
  NodeInputGroupHolder* TakeWork(const ThreadConfig& config, std::thread::id* run_on_thread);
  void RunGroup(NodeInputGroupHolder* holder, bool was_pinned);
  Status ProcessWithProfilers(NodeInputGroupHolder* holder);
  Status Process(NodeInputGroupHolder* holder);
  void QueueBehind(NodeInputGroupHolder* holder, std::thread::id thread, bool starts_waiting);

  // Stopping.
  Status WaitUntilGraphDone(bool is_flushed);
  bool CloseIfDone() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void StopThreads();

  // What is told before the process ends.
  [[noreturn]] void FireWatchDog();
  [[noreturn]] void CrashBecauseNotDone(const Status& status);
  [[noreturn]] void CrashBecauseNotClear();
  void WriteReportFile(std::string_view reason) const;
  Names CollectNotReadyNodes() const;
  Names CollectStillQueued();  // empties the queue
  Names CollectRunningGroups(bool log) const;
  Names CollectConnectorsWithUnsignaledFrames(bool log) const;
  Names CollectUnsignaledSequencingFences(bool log) const;

  // Not changed while the runner runs.
  ProcessingGraph* const graph_;
  std::shared_ptr<const GraphConfiguration> graph_configuration_;
  std::shared_ptr<const GraphRunnerScheduleTranslator> schedule_translator_;
  std::unique_ptr<GraphRunnerWorkQueue> run_queue_;
  CpaHandle performance_analyzer_;
  CommonProfilerAdapter* processing_profiler_ = nullptr;
  CommonProfilerAdapter* latency_profiler_ = nullptr;
  AffinityMap affinity_map_;
  ThreadPool* thread_pool_ = nullptr;
  bool shrink_thread_pool_ = false;
  GraphStateReportHeader report_header_;
  std::vector<std::future<void>> worker_futures_;

  RunningGroups running_groups_;
  GraphWatchdog watchdog_;

  Mutex mutex_;  // held to change running_ and stopping_ and to wait on the condition variable
  std::atomic<bool> running_ = false;
  std::atomic<bool> stopping_ = false;
  std::atomic<bool> flush_is_due_ = false;
  CondVar done_cv_;  // while stopping: no group is scheduled

  std::optional<std::latch> unregistered_threads_;  // of this run

  std::atomic<uint32_t> injected_request_count_ = 0;
  std::atomic<int64_t> scheduled_group_count_ = 0;  // queued or running; below 0: see kClosed
};

}  // namespace rezaz
