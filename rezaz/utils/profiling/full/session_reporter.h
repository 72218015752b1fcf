// Puts what the full analyzer has recorded of a session together into a report, and writes it to a file.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/memory/memory_metrics_tracker.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/utils/profiling/full/analyzer_options.h"
#include "rezaz/utils/profiling/full/camera_recorder.h"
#include "rezaz/utils/profiling/full/node_group_table.h"
#include "rezaz/utils/profiling/full/node_lifetimes.h"
#include "rezaz/utils/profiling/full/queue_statistics.h"
#include "rezaz/utils/profiling/full/session_events.h"
#include "rezaz/utils/profiling/lite/camera_performance_analyzer_lite.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

class CameraPerformanceDataFile;
class GraphRepresentation;

// Thread-safe.
class SessionReporter {
 public:
  // What the parts of a report come from. All outlive the reporter.
  struct Sources {
    CameraPerformanceAnalyzerLite& lite;
    NodeGroupTable& node_groups;
    const std::vector<std::unique_ptr<CameraRecorder>>& cameras;
    NodeLifetimes& node_lifetimes;
    QueueStatistics& queue_statistics;
    SessionEvents& session_events;
  };
  SessionReporter(const ProcessingGraph& graph, const AnalyzerOptions& options, const Sources& sources);
  ~SessionReporter();

  void AddToGraph(const std::vector<GraphRepresentation_Node>& nodes,
                  const std::vector<GraphRepresentation_Connection>& connections);
  std::shared_ptr<AllocationTracker> GetAllocationTracker() const;
  void SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker);
  void SetWatchdogFired(bool fired) { watchdog_fired_ = fired; }

  CameraPerformanceDataFile ConvertToProto();
  void LogUnsignaledFrames();

  void WriteProtoToDisk(std::string_view prefix);  // a failure is logged
  Status WriteMulticamProtoToDisk();               // the decisions between cameras, if there were any
  void LogSuffix() const;                          // by which the session's files can be told apart

 private:
  void AddCameras(CameraPerformanceDataFile& report) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::string GetSuffix() const;

  const Sources sources_;
  const bool has_random_suffix_;
  const std::unique_ptr<MemoryMetricsTracker> memory_metrics_;  // may be null
  std::atomic<bool> watchdog_fired_ = false;

  mutable TracedMutex mutex_{"CPA: PerFrameMutex"};  // taken before any other
  const std::unique_ptr<GraphRepresentation> graph_ ABSL_PT_GUARDED_BY(mutex_);
  std::shared_ptr<AllocationTracker> allocation_tracker_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
