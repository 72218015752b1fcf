// The graph of a session from its configuration to its end: built or taken from the cache, started, flushed, stopped,
// and cached or dropped.
#pragma once

#include <cstdint>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "absl/functional/function_ref.h"
#include "rezaz/api/memory/allocation_tracker.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/graph_cached_data/graph_cached_data_controller.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/page_release/page_release_controller.h"
#include "rezaz/controllers/powerhal/powerhal_controller.h"
#include "rezaz/controllers/thread_pool/thread_pool_controller.h"
#include "rezaz/core/session_context.h"
#include "rezaz/fabric/graph/choose_and_make.h"

namespace rezaz {

struct SessionControllers {
  std::shared_ptr<ModelSpecificDataController> model_data;
  std::shared_ptr<ThreadPoolController> thread_pool;
  std::shared_ptr<PowerHalController> power_hal;  // null: the session gives no hints
  std::shared_ptr<GraphCachedDataController> graph_cache;
};

// Its operations may come from any thread; one runs at a time. Requests, buffers and results go without its locks: they
// come only while a graph exists.
class SessionGraph {
 public:
  static constexpr const char* kMultiRootAllocatorName = "multi_root";

  // All outlive it. The graph reports to the session.
  SessionGraph(SessionContext& session, const DeviceContext& device_context, const SessionControllers& controllers);
  ~SessionGraph();

  // All that belongs to the graph. Written while streams are configured and the graph is built or released, which the
  // caller does one at a time. Allocators, analyzer, graph and runner change only in here.
  GraphCachedData& data() { return built_; }
  const GraphCachedData& data() const { return built_; }

  // Before a build.
  void SetFramework(GrallocProxy* gralloc_proxy, StreamBufferProvider* buffer_provider);
  void SetLogId(uint64_t log_id) { log_id_ = log_id; }
  void SetCacheKey(std::optional<GraphCacheKey> key) { cache_key_ = std::move(key); }  // none: it is not recycled
  // Binds the graph that is cached under the key to this session. False: there is none.
  bool TakeOverCached();

  // `make_graph` is called once the allocators exist, unless the graph came from the cache, and calls Choose.
  Status Build(absl::FunctionRef<Status()> make_graph);
  Status Choose(std::span<const GraphCandidate> candidates, const std::string& graph_name);
  Status Start();
  void AwaitNodeStarts();
  void AnnounceFlush();
  void Flush();
  // Without a flush, so that it can start again at once. With one it is for good: neither this nor Start does anything
  // then but say Cancelled, until there is another graph.
  Status Stop(bool flush);
  Status Destroy();
  void Release();  // stops it first; also drops a configuration that no graph has come of

  void AwaitFrameworkFlush();

  // These may come at any time.
  void NotifyPerformanceAnalyzer(uint32_t frame_number);
  void RemoveFrameworkBuffer(int32_t fd);
  void Dump(int fd) const;
  uint32_t analyzer_camera_mode() const { return analyzer_camera_mode_; }

 private:
  // Null when the device has none.
  template <typename T>
  std::shared_ptr<T> FindController() const {
    return device_context_.GetController<T>().value_or(nullptr);
  }

  Status ConstructGraph(absl::FunctionRef<Status()> make_graph) ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  Status CreateAllocators() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  Status CreateAllocationTracker() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  Status CreateGraphRunner() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void ReportBuiltGraph() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void EndTelemetry() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void UnsetPowerModes();  // unless another open camera may need them
  Status StopGraphLocked(bool flush) ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  // The graph records into it from now on. For a stopped graph.
  std::shared_ptr<CameraPerformanceAnalyzer> AttachNewAnalyzer() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void RestartAnalysis() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void Cache() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);
  void ReleaseLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(graph_mutex_);

  void FlushRunnerUnderWatchdog();
  void WaitForFlushedRequests(const CameraId& camera_id);
  void LogFlushFailure(const CameraId& camera_id, const Status& status, std::string_view subgraph);

  SessionContext& session_;
  const DeviceContext& device_context_;
  const SessionControllers& controllers_;
  GrallocProxy* gralloc_proxy_ = nullptr;
  StreamBufferProvider* buffer_provider_ = nullptr;
  uint64_t log_id_ = 0;
  std::optional<GraphCacheKey> cache_key_;

  GraphCachedData built_;

  // Serialises the building, starting, flushing, stopping and release of the graph; taken before all others.
  Mutex graph_mutex_;
  // For calls that may come at any time. Held to change what they read of built_ or the analyzer of the graph's nodes,
  // and throughout a dump.
  mutable Mutex inspection_mutex_;

  std::shared_ptr<AllocationTracker> allocation_tracker_ ABSL_GUARDED_BY(graph_mutex_);
  std::unique_ptr<PageReleaseController::PauseHandle> page_release_pause_ ABSL_GUARDED_BY(graph_mutex_);
  // While the device's commands are counted for this graph.
  std::optional<int64_t> telemetry_id_ ABSL_GUARDED_BY(graph_mutex_);
  bool is_closing_ ABSL_GUARDED_BY(graph_mutex_) = false;
  uint32_t analyzer_camera_mode_ = 0;                       // telemetry's code for it; 0 without a graph
  bool is_borrowed_ ABSL_GUARDED_BY(graph_mutex_) = false;  // the cache holds it too, bound to this session

  // Empties the framework allocator after a flush; valid until it is waited for.
  Mutex framework_flush_mutex_;
  std::future<void> framework_flush_ ABSL_GUARDED_BY(framework_flush_mutex_);
};

}  // namespace rezaz
