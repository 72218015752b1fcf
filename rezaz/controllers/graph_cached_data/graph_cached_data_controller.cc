#include "rezaz/controllers/graph_cached_data/graph_cached_data_controller.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/memory/grallocator.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {
namespace {

bool HaveSameEntries(const CameraMetadata& a, const CameraMetadata& b) {
  if (a.GetEntryCount() != b.GetEntryCount()) return false;
  for (const auto& [tag, entry] : a) {
    if (entry != b.GetEntry(tag)) return false;
  }
  return true;
}

void RenumberHalStreams(const GraphCacheKey& key, GraphCachedData& data) {
  std::vector<HalStreamInfo>& hal_stream_infos = data.hal_stream_info_map[key.camera_id];
  std::vector<HalStreamInfo> renumbered;
  for (const HwlStreamInfo& stream : key.streams) {
    const FrameworkStreamId old_id = data.internal_stream_manager->RemapFrameworkStream(stream);
    const auto iter = std::ranges::find(hal_stream_infos, old_id, &HalStreamInfo::id);
    CHECK(iter != hal_stream_infos.end()) << "Can't find HAL stream info matching to old_fwk_stream_id: " << old_id;
    renumbered.emplace_back(*iter).id = stream.stream_id;
  }
  hal_stream_infos = std::move(renumbered);
}

}  // namespace

bool operator==(const GraphCacheKey& a, const GraphCacheKey& b) {
  const auto is_in_b = [&b](const HwlStreamInfo& stream) { return b.streams.contains(stream); };
  return a.camera_id == b.camera_id && HaveSameEntries(*a.session_params, *b.session_params) &&
         a.stream_configuration_mode == b.stream_configuration_mode && a.streams.size() == b.streams.size() &&
         std::ranges::all_of(a.streams, is_in_b) && a.preferred_frequencies == b.preferred_frequencies;
}

void GraphCachedDataController::CacheGraph(GraphCacheKey key, GraphCachedData data) {
  data.allocators.gralloc->SetGrallocProxy(nullptr);
  data.allocators.framework->SetStreamBufferProvider(nullptr);
  EraseCachedGraph(key);
  MutexLock lock(mutex_);
  std::deque<Entry>& entries = cached_graphs_[key.camera_id];
  entries.emplace_back(std::move(key), std::make_shared<GraphCachedData>(std::move(data)));
}

void GraphCachedDataController::TrimCachedGraphs(const CameraId& camera_id) {
  std::vector<Entry> trimmed;
  MutexLock lock(mutex_);
  for (std::deque<Entry>& entries = cached_graphs_[camera_id]; entries.size() > 1; entries.pop_front()) {
    trimmed.push_back(std::move(entries.front()));
  }
}

// A camera has one session at a time, so nobody else works on its graph meanwhile.
void GraphCachedDataController::RebindCachedGraph(const GraphCacheKey& key, const CachedGraphBinding& binding) {
  const std::shared_ptr<GraphCachedData> data = FindCachedGraph(key);
  if (data == nullptr) return;
  CHECK(binding.thread_pool != nullptr);
  data->graph->OnCachedGraphReuse(binding.session_context);
  data->allocators.gralloc->SetGrallocProxy(binding.gralloc_proxy);
  data->allocators.framework->SetStreamBufferProvider(binding.buffer_provider);
  data->performance_analyzer->SetSessionId(binding.log_id);
  data->graph_runner->SetThreadPool(binding.thread_pool);
  RenumberHalStreams(key, *data);
}

std::shared_ptr<GraphCachedData> GraphCachedDataController::FindCachedGraph(const GraphCacheKey& key) const {
  MutexLock lock(mutex_);
  const auto entries = cached_graphs_.find(key.camera_id);
  if (entries == cached_graphs_.end()) return nullptr;
  const auto entry = std::ranges::find(entries->second, key, &Entry::first);
  return entry == entries->second.end() ? nullptr : entry->second;
}

void GraphCachedDataController::EraseCachedGraph(const GraphCacheKey& key) {
  std::shared_ptr<GraphCachedData> erased;
  MutexLock lock(mutex_);
  std::deque<Entry>& entries = cached_graphs_[key.camera_id];
  const auto entry = std::ranges::find(entries, key, &Entry::first);
  if (entry == entries.end()) return;
  erased = std::move(entry->second);
  entries.erase(entry);
}

}  // namespace rezaz
