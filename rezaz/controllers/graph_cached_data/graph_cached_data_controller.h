// Keeps the latest graph of each camera, stopped, so that a later session with the same configuration need not build
// it again.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/graph_cached_data/inflight_limits.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/core/data_types/internal_camera_mapper.h"
#include "rezaz/core/data_types/stream_description.h"
#include "rezaz/services/camera_interference_avoidance/preferred_frequency_provider.h"

namespace rezaz {

class CameraPerformanceAnalyzer;
class CommonProfilerAdapter;
class FrameworkAllocator;
class Grallocator;
class GrallocProxy;
class GraphConfiguration;
class GraphRunner;
class HeapAllocator;
class HwAllocator;
class InternalStreamManager;
class MultiAllocator;
class ProcessingGraph;
class QuotaAllocator;
class SessionContext;
class StreamBufferProvider;
class ThreadPool;

// What a graph was built for. Equal keys can use one graph.
struct GraphCacheKey {
  CameraId camera_id;
  std::shared_ptr<const CameraMetadata> session_params;  // not null; compared by content
  rezaz_api::StreamConfigurationMode stream_configuration_mode = rezaz_api::StreamConfigurationMode::kNormal;
  StreamDescriptionSet streams;
  absl::flat_hash_map<CameraId, PreferredFrequencies> preferred_frequencies;

  friend bool operator==(const GraphCacheKey& a, const GraphCacheKey& b);
};

// The allocators of a session. The root tries the first four in their order; the graph draws from it under a quota.
struct SessionAllocators {
  std::shared_ptr<FrameworkAllocator> framework;
  std::shared_ptr<Grallocator> gralloc;
  std::shared_ptr<HwAllocator> hardware;
  std::shared_ptr<HeapAllocator> heap;
  std::shared_ptr<MultiAllocator> root;
  std::shared_ptr<QuotaAllocator> graph;
};

using HalStreamInfoMap = absl::flat_hash_map<CameraId, std::vector<HalStreamInfo>>;

// All that belongs to a built graph. The graph and its runner come last: they point to the rest, and go first.
struct GraphCachedData {
  SessionAllocators allocators;
  HalStreamInfoMap hal_stream_info_map;
  std::shared_ptr<InflightLimits> inflight_limits = std::make_shared<InflightLimits>();
  int32_t session_camera_mode = 0;  // a CameraMode
  std::shared_ptr<InternalStreamManager> internal_stream_manager;
  std::shared_ptr<InternalCameraIdMap> internal_camera_id_map;
  std::shared_ptr<CameraPerformanceAnalyzer> performance_analyzer;
  std::shared_ptr<CommonProfilerAdapter> processing_profiler;  // may be null
  std::shared_ptr<CommonProfilerAdapter> latency_profiler;     // may be null
  std::shared_ptr<GraphConfiguration> graph_configuration;
  std::shared_ptr<ProcessingGraph> graph;
  std::shared_ptr<GraphRunner> graph_runner;
};

// What ties a graph to one session.
struct CachedGraphBinding {
  SessionContext* session_context = nullptr;
  GrallocProxy* gralloc_proxy = nullptr;
  StreamBufferProvider* buffer_provider = nullptr;  // may be null
  uint64_t log_id = 0;
  ThreadPool* thread_pool = nullptr;
};

// Thread-safe.
class GraphCachedDataController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kGraphCachedData;

  std::string GetName() const override { return "GraphCachedDataController"; }

  // Replaces a graph with an equal key. The allocators lose the proxy and the buffer provider of their session.
  void CacheGraph(GraphCacheKey key, GraphCachedData data);
  // Keeps the newest.
  void TrimCachedGraphs(const CameraId& camera_id);

  // Lets the graph that FindCachedGraph returns work for another session, which knows the streams by the key's ids.
  void RebindCachedGraph(const GraphCacheKey& key, const CachedGraphBinding& binding);
  // Null when there is none. The graph stays in the cache.
  std::shared_ptr<GraphCachedData> FindCachedGraph(const GraphCacheKey& key) const;
  // For a session that has bound a graph to itself and will not hand it back.
  void EraseCachedGraph(const GraphCacheKey& key);

 private:
  using Entry = std::pair<GraphCacheKey, std::shared_ptr<GraphCachedData>>;

  mutable Mutex mutex_;  // not held while a graph is destroyed
  absl::flat_hash_map<CameraId, std::deque<Entry>> cached_graphs_ ABSL_GUARDED_BY(mutex_);  // oldest first
};

}  // namespace rezaz
