// Notices that a running graph stands still while requests are in flight. For the graph runner.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <future>
#include <set>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_pool.h"

namespace rezaz {

class ProcessingGraph;

class GraphWatchdog {
 public:
  // Both are called on the watchdog's thread and end the process.
  struct Alarms {
    std::function<void()> on_stuck;
    std::function<void(const std::string& error)> on_early_limit;
  };

  GraphWatchdog(ProcessingGraph& graph, Alarms alarms);

  void Start(ThreadPool& thread_pool);
  void Stop();  // waits for the thread

  // These may come from any thread.
  void CountRun() { run_count_.fetch_add(1, std::memory_order_relaxed); }
  void OnEarlyLimitReached(const std::string& group);  // a group has taken more input early than is allowed

 private:
  void Watch();
  void CheckEarlyLimits();

  ProcessingGraph& graph_;
  const Alarms alarms_;
  const int32_t patience_;  // idle checks before the alarm; a long exposure gets more
  std::future<void> thread_;
  std::atomic<int64_t> run_count_ = 0;

  Mutex mutex_;
  CondVar stop_requested_;
  bool is_running_ ABSL_GUARDED_BY(mutex_) = false;
  std::set<std::string> early_limit_reached_groups_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
