#include "rezaz/utils/profiling/lite/camera_performance_analyzer_lite.h"

#include <algorithm>
#include <random>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/random_seed.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/utils/profiling/lite/duration_samples.h"
#include "rezaz/utils/profiling/lite/isp_error_counter.h"
#include "rezaz/utils/profiling/telemetry_scene_mode.h"

namespace rezaz {
namespace {

constexpr uint8_t kInvalidCameraIndex = 255;
constexpr uint32_t kDropExemptRequestOffset = 2;

constexpr float kExactZoomRatios[] = {0.5, 1, 2, 5, 10};
constexpr float kZoomBinEdges[] = {0.5, 1, 2, 5, 10, 20, 30};
constexpr float kFirstHalfStepRatio = 2;
constexpr float kEndOfHalfStepRatios = 5;

uint64_t DrawSessionRandomId() {
  std::minstd_rand0 generator(MakeRandomSeed());
  return std::uniform_int_distribution<int64_t>(INT64_MIN, INT64_MAX)(generator);
}

Status InvalidCameraError() { return InvalidArgumentError("Invalid camera_id"); }
Status UnusedCameraError() { return InvalidArgumentError("Unused camera_id"); }

}  // namespace

struct CameraPerformanceAnalyzerLite::LiteCameraData {
  explicit LiteCameraData(uint32_t camera) : id(camera), frames(camera) {}

  const uint32_t id;
  std::vector<uint32_t> sensor_peers;  // fixed after construction

  Mutex mutex;
  FrameTracker frames ABSL_GUARDED_BY(mutex);
  DurationSamples durations ABSL_GUARDED_BY(mutex);
  IspErrorCounter isp ABSL_GUARDED_BY(mutex);
  FmcStats fmc ABSL_GUARDED_BY(mutex);
  std::optional<bool> flag ABSL_GUARDED_BY(mutex);
};

CameraPerformanceAnalyzerLite::CameraPerformanceAnalyzerLite(const ProcessingGraph& graph,
                                                             const GraphConfiguration& configuration,
                                                             uint64_t session_id)
    : session_random_id_(DrawSessionRandomId()), session_id_(session_id) {
  if (graph.GetCameraIds().empty()) return;
  const uint32_t highest_camera_id = graph.GetHighestCameraId();
  CHECK(highest_camera_id < 200)
      << "There is a camera ID of " << highest_camera_id
      << " in this graph. This is technically allowed, but the current implementation of CPA "
         "is not designed to handle this. For now, you can remove this CHECK, but "
         "camera_id_to_index_ should be rewritten to be a FlatHashMap instead of a vector.";
  camera_id_to_index_.resize(highest_camera_id + 1, kInvalidCameraIndex);
  for (const uint32_t camera : graph.GetCameraIds()) {
    camera_id_to_index_[camera] = cameras_.size();
    cameras_.push_back(std::make_unique<LiteCameraData>(camera));
  }
  FindSensorPeers(configuration);
}

CameraPerformanceAnalyzerLite::~CameraPerformanceAnalyzerLite() = default;

void CameraPerformanceAnalyzerLite::FindSensorPeers(const GraphConfiguration& configuration) {
  std::vector<std::pair<LiteCameraData*, ModuleSpec>> modules;
  for (const CameraId& camera : configuration.camera_ids()) {
    LiteCameraData* data = FindCamera(camera.GetVorivuCameraHalIdDeprecated());
    if (data != nullptr && camera.GetCameraCharacteristics() != nullptr)
      modules.emplace_back(data, camera.GetModuleSpec().RealCounterpart());
  }
  for (const auto& [data, module] : modules) {
    for (const auto& [other, other_module] : modules) {
      if (other != data && other_module == module) data->sensor_peers.push_back(other->id);
    }
  }
}

auto CameraPerformanceAnalyzerLite::FindCamera(uint32_t camera) const -> LiteCameraData* {
  const uint8_t index = camera < camera_id_to_index_.size() ? camera_id_to_index_[camera] : kInvalidCameraIndex;
  return index == kInvalidCameraIndex ? nullptr : cameras_[index].get();
}

auto CameraPerformanceAnalyzerLite::FindCameraOrLog(uint32_t camera) const -> LiteCameraData* {
  if (LiteCameraData* data = FindCamera(camera)) return data;
  LOG_EVERY_N_SEC(ERROR, 5) << "[CPA] CPA-Lite: camera_id=" << camera << " is not a valid camera ID";
  return nullptr;
}

auto CameraPerformanceAnalyzerLite::FindCameraOfFrame(uint32_t camera, int64_t frame_number) const -> LiteCameraData* {
  return frame_number < 0 ? nullptr : FindCameraOrLog(camera);
}

// The session.

uint32_t CameraPerformanceAnalyzerLite::GetSceneMode() const {
  return ToTelemetrySceneMode(static_cast<uint32_t>(camera_mode_.load()));
}

void CameraPerformanceAnalyzerLite::SetCameraFlag(uint32_t camera, bool flag) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return;
  const MutexLock lock(data->mutex);
  data->flag = flag;
}

void CameraPerformanceAnalyzerLite::SetDropExemptRequestBase(uint32_t request_id) {
  drop_exempt_request_ = request_id + kDropExemptRequestOffset;
}

Span<const uint32_t> CameraPerformanceAnalyzerLite::GetSensorPeers(uint32_t camera) const {
  const LiteCameraData* data = FindCamera(camera);
  if (data == nullptr) return {};
  return data->sensor_peers;
}

void CameraPerformanceAnalyzerLite::ActivateTraceTrigger(std::string_view name) {
  CameraPerfettoDataSource::ActivateTraceTrigger(name);
}

void CameraPerformanceAnalyzerLite::DumpAndReset() {
  for (const std::unique_ptr<LiteCameraData>& data : cameras_) {
    const MutexLock lock(data->mutex);
    data->frames = FrameTracker(data->id);
    data->durations.Clear();
    data->isp = {};
    data->fmc = {};
  }
  session_random_id_ = DrawSessionRandomId();
  session_id_ = 0;
  drop_exempt_request_ = kNoRequest;

  const MutexLock lock(session_mutex_);
  throttling_ = {};
  throttling_owner_.reset();
  multi_camera_ = {};
}

// The way of a frame.

void CameraPerformanceAnalyzerLite::RecordRequestReceived(uint32_t camera, int64_t frame_number) {
  LiteCameraData* data = FindCameraOfFrame(camera, frame_number);
  if (data == nullptr) return;
  const int64_t now = GetCurrentBootTimeNanos();
  const MutexLock lock(data->mutex);
  data->frames.OnRequestReceived(frame_number, now);
}

void CameraPerformanceAnalyzerLite::RecordRequestAccepted(uint32_t camera, int64_t frame_number,
                                                          RequestAnalyzerRecord request) {
  LiteCameraData* data = FindCameraOfFrame(camera, frame_number);
  if (data == nullptr) return;
  {
    const MutexLock lock(data->mutex);
    data->frames.OnRequestAccepted(frame_number, request);
  }
  const MutexLock lock(session_mutex_);
  throttling_.Add(camera, request, FramesPerRequest(camera_mode_, request.video_recording));
}

void CameraPerformanceAnalyzerLite::RecordStartOfFrame(uint32_t camera, int64_t frame_number, int64_t event_counter,
                                                       int64_t start_of_exposure, int64_t end_of_exposure,
                                                       int64_t shutter_time) {
  LiteCameraData* data = FindCameraOfFrame(camera, frame_number);
  if (data == nullptr) return;
  for (const uint32_t peer_id : data->sensor_peers) {
    LiteCameraData& peer = *FindCamera(peer_id);
    const MutexLock lock(peer.mutex);
    peer.frames.OnSensorUsedElsewhere();
  }

  FrameTracker::SensorGap gap;
  {
    const MutexLock lock(data->mutex);
    gap = data->frames.OnStartOfFrame({frame_number, event_counter, shutter_time}, camera_mode_, drop_exempt_request_);
  }
  session_windows_.AddFrame(camera, shutter_time, gap.previous_time, gap.drops);
}

void CameraPerformanceAnalyzerLite::RecordPreviewUpdate(uint32_t camera, int64_t frame_number) {
  LiteCameraData* data = FindCameraOfFrame(camera, frame_number);
  if (data == nullptr) return;
  const int64_t now = GetCurrentBootTimeNanos();
  const MutexLock lock(data->mutex);
  data->frames.OnPreviewUpdate(frame_number, now);
}

void CameraPerformanceAnalyzerLite::RecordFrameworkResponse(uint32_t camera, int64_t frame_number, uint32_t reason,
                                                            const MetadataSizes& sizes) {
  LiteCameraData* data = FindCameraOfFrame(camera, frame_number);
  if (data == nullptr) return;
  const int64_t now = GetCurrentBootTimeNanos();
  std::optional<int64_t> dropped_frame_time;
  {
    const MutexLock lock(data->mutex);
    dropped_frame_time = data->frames.OnResponse(frame_number, reason, camera_mode_, now);
  }
  if (dropped_frame_time.has_value()) session_windows_.AddFrameworkDrop(camera, *dropped_frame_time);
}

// Durations.

Status CameraPerformanceAnalyzerLite::RecordProcessInput(const NodeInputGroupKeyView& key,
                                                         std::optional<uint8_t> metric,
                                                         absl::FunctionRef<StatusOr<int64_t>()> work) {
  if (!metric.has_value()) return work().status();
  const int64_t start = GetCurrentBootTimeNanos();
  Status status = work().status();
  RecordMetricSample(key, *metric, Nanoseconds(GetCurrentBootTimeNanos() - start));
  return status;
}

void CameraPerformanceAnalyzerLite::RecordMetricSample(const NodeInputGroupKeyView& key, uint8_t metric,
                                                       Duration duration) {
  LiteCameraData* data = FindCameraOrLog(key.camera_id);
  if (data == nullptr) return;
  const MutexLock lock(data->mutex);
  data->durations.AddMetric(key, metric, duration);
}

void CameraPerformanceAnalyzerLite::RecordSensorDuration(uint32_t camera, int64_t frame_number, int64_t duration_ns) {
  LiteCameraData* data = FindCameraOfFrame(camera, frame_number);
  if (data == nullptr) return;
  const MutexLock lock(data->mutex);
  data->durations.AddSensorDuration(frame_number, duration_ns);
}

// The ISP and the features.

void CameraPerformanceAnalyzerLite::RecordIspEntity(uint32_t camera, std::string_view entity, int64_t frame_number,
                                                    IspErrorRecord error) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return;
  int64_t latest_overflow_time = IspErrorCounter::kNever;
  for (const std::unique_ptr<LiteCameraData>& any : cameras_) {
    const MutexLock lock(any->mutex);
    latest_overflow_time = std::max(latest_overflow_time, any->isp.last_overflow_time());
  }
  const MutexLock lock(data->mutex);
  data->isp.AddError(entity, error, latest_overflow_time);
}

void CameraPerformanceAnalyzerLite::RecordIspEvent(uint32_t camera, std::string_view entity, int64_t frame_number,
                                                   IspEventRecord event) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return;
  const MutexLock lock(data->mutex);
  data->isp.AddEvent(event);
}

void CameraPerformanceAnalyzerLite::RecordBlurRefinement(uint32_t camera, bool processed, bool option) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return;
  const MutexLock lock(data->mutex);
  if (++data->fmc.blur_refinements == 1) data->fmc.first_blur_option = option;
  if (processed) ++data->fmc.processed_blur_refinements;
}

void CameraPerformanceAnalyzerLite::RecordSegmentation(uint32_t camera, bool dropped) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return;
  const MutexLock lock(data->mutex);
  ++data->fmc.segmentations;
  if (dropped) ++data->fmc.dropped_segmentations;
}

// The logical camera.

void CameraPerformanceAnalyzerLite::RecordZoomRatio(float zoom_ratio) {
  const float* exact = std::ranges::find(kExactZoomRatios, zoom_ratio);
  const MutexLock lock(session_mutex_);
  ++multi_camera_.zoom_bins[std::ranges::upper_bound(kZoomBinEdges, zoom_ratio) - kZoomBinEdges];
  if (exact != std::end(kExactZoomRatios)) ++multi_camera_.exact_zoom_counts[exact - kExactZoomRatios];
  if (zoom_ratio >= kFirstHalfStepRatio && zoom_ratio < kEndOfHalfStepRatios)
    ++multi_camera_.half_step_bins[1 + static_cast<size_t>(2 * (zoom_ratio - kFirstHalfStepRatio))];
}

void CameraPerformanceAnalyzerLite::RecordLeadTransitionStats(uint32_t from_camera, uint32_t to_camera, uint32_t count,
                                                              uint32_t mean_latency_us, float variance_us2) {
  const MutexLock lock(session_mutex_);
  multi_camera_.transition_from.push_back(from_camera);
  multi_camera_.transition_to.push_back(to_camera);
  multi_camera_.transition_counts.push_back(count);
  multi_camera_.transition_mean_latencies_us.push_back(mean_latency_us);
  multi_camera_.transition_latency_variances.push_back(variance_us2);
}

void CameraPerformanceAnalyzerLite::RecordMulticamProfilerSummary(uint32_t lead_vote_count,
                                                                  Span<const uint32_t> frame_counts,
                                                                  Span<const float> peak_zoom_ratios) {
  const MutexLock lock(session_mutex_);
  multi_camera_.profiler_value = lead_vote_count;
  multi_camera_.profiler_integers.assign(frame_counts.begin(), frame_counts.end());
  multi_camera_.profiler_floats.assign(peak_zoom_ratios.begin(), peak_zoom_ratios.end());
}

// What was counted.

std::optional<FrameCounters> CameraPerformanceAnalyzerLite::GetCounters(uint32_t camera) const {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return std::nullopt;
  const MutexLock lock(data->mutex);
  return data->frames.counters();
}

StatusOr<CameraSessionStats> CameraPerformanceAnalyzerLite::GetCameraSessionStats(uint32_t camera) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return InvalidCameraError();
  const CameraMode mode = camera_mode_;
  CameraSessionStats stats;
  {
    const MutexLock lock(data->mutex);
    if (data->frames.counters().frames == 0) return UnusedCameraError();
    data->frames.CloseInterval(mode);
    data->frames.Fill(stats);
    data->durations.Fill(stats);
    stats.camera_flag = data->flag;
  }
  stats.camera_id = camera;
  stats.scene_mode = static_cast<uint32_t>(mode);
  stats.session_random_id = session_random_id_;

  const SessionWindows windows = GetSessionWindows();
  stats.warm_up_frames = windows.warm_up_frames;
  stats.rolling_frames = windows.rolling_frames;
  stats.warm_up_drops = windows.warm_up_drops;
  stats.rolling_drops = windows.rolling_drops;

  const MutexLock lock(session_mutex_);
  if (!throttling_owner_.has_value()) throttling_owner_ = camera;
  if (throttling_owner_ == camera) throttling_.Fill(stats);
  return stats;
}

StatusOr<IspStats> CameraPerformanceAnalyzerLite::GetIspStats(uint32_t camera) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return InvalidCameraError();
  const MutexLock lock(data->mutex);
  if (data->frames.counters().frames == 0) return UnusedCameraError();
  IspStats stats = data->isp.GetStats();
  stats.camera_id = camera;
  stats.session_random_id = session_random_id_;
  return stats;
}

StatusOr<FmcStats> CameraPerformanceAnalyzerLite::GetFmcStats(uint32_t camera) {
  LiteCameraData* data = FindCameraOrLog(camera);
  if (data == nullptr) return InvalidCameraError();
  const MutexLock lock(data->mutex);
  FmcStats stats = data->fmc;
  stats.camera_id = camera;
  stats.session_random_id = session_random_id_;
  return stats;
}

StatusOr<FmcLogicalStats> CameraPerformanceAnalyzerLite::GetFmcLogicalStats() {
  const MutexLock lock(session_mutex_);
  FmcLogicalStats stats = multi_camera_;
  stats.session_random_id = session_random_id_;
  stats.scene_mode = static_cast<uint32_t>(camera_mode_.load());
  return stats;
}

}  // namespace rezaz
