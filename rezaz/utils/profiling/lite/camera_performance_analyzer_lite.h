// The analyzer of "user" builds, and part of the full one: counts each camera's frames, drops, latencies and hardware
// errors for telemetry. It keeps nothing per node and writes no file.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/profiling/lite/frame_tracker.h"
#include "rezaz/utils/profiling/lite/session_window_counter.h"
#include "rezaz/utils/profiling/lite/throttling_history.h"

namespace rezaz {

// Every operation may come from any thread, also during DumpAndReset; no two locks are held at once. A camera that the
// graph does not have is logged and otherwise ignored; a negative frame number is ignored.
class CameraPerformanceAnalyzerLite final : public CameraPerformanceAnalyzer {
 public:
  using Counters = FrameCounters;
  using SessionWindows = SessionWindowCounter::Totals;

  // Keeps neither reference. Fatal for a camera id of 200 or more.
  CameraPerformanceAnalyzerLite(const ProcessingGraph& graph, const GraphConfiguration& configuration,
                                uint64_t session_id);
  ~CameraPerformanceAnalyzerLite() override;

  uint64_t GetSessionRandomId() const override { return session_random_id_; }
  uint64_t GetSessionId() const override { return session_id_; }
  void SetSessionId(uint64_t session_id) override { session_id_ = session_id; }
  void SetCameraMode(int32_t mode) override { camera_mode_ = CameraMode{mode}; }
  uint32_t GetSceneMode() const override;
  void SetCameraFlag(uint32_t camera, bool flag) override;
  void SetDropExemptRequestBase(uint32_t request_id) override;

  void RecordRequestReceived(uint32_t camera, int64_t frame_number) override;
  void RecordRequestAccepted(uint32_t camera, int64_t frame_number, RequestAnalyzerRecord request) override;
  void RecordStartOfFrame(uint32_t camera, int64_t frame_number, int64_t event_counter, int64_t start_of_exposure,
                          int64_t end_of_exposure, int64_t shutter_time) override;
  void RecordPreviewUpdate(uint32_t camera, int64_t frame_number) override;
  void RecordFrameworkResponse(uint32_t camera, int64_t frame_number, uint32_t reason,
                               const MetadataSizes& sizes) override;

  Status RecordProcessInput(const NodeInputGroupKeyView& key, std::optional<uint8_t> metric,
                            absl::FunctionRef<StatusOr<int64_t>()> work) override;
  void RecordSensorDuration(uint32_t camera, int64_t frame_number, int64_t duration_ns) override;
  void RecordIspEntity(uint32_t camera, std::string_view entity, int64_t frame_number, IspErrorRecord error) override;
  void RecordIspEvent(uint32_t camera, std::string_view entity, int64_t frame_number, IspEventRecord event) override;
  void RecordBlurRefinement(uint32_t camera, bool processed, bool option) override;
  void RecordSegmentation(uint32_t camera, bool dropped) override;
  void RecordZoomRatio(float zoom_ratio) override;
  void RecordLeadTransitionStats(uint32_t from_camera, uint32_t to_camera, uint32_t count, uint32_t mean_latency_us,
                                 float variance_us2) override;
  void RecordMulticamProfilerSummary(uint32_t lead_vote_count, Span<const uint32_t> frame_counts,
                                     Span<const float> peak_zoom_ratios) override;
  void ActivateTraceTrigger(std::string_view name) override;

  // InvalidArgument for an unknown camera and, from the first two, for one without a start of frame. The first one
  // closes the camera's streaming interval, and gives the session's throttling to the camera that asks first only.
  StatusOr<CameraSessionStats> GetCameraSessionStats(uint32_t camera) override;
  StatusOr<IspStats> GetIspStats(uint32_t camera) override;
  StatusOr<FmcStats> GetFmcStats(uint32_t camera) override;
  StatusOr<FmcLogicalStats> GetFmcLogicalStats() override;

  // Begins a new session. The camera mode, the camera flags and the session windows stay.
  void DumpAndReset() override;

  // For the full analyzer.
  std::optional<Counters> GetCounters(uint32_t camera) const;  // as they stand; empty for an unknown camera
  SessionWindows GetSessionWindows() const { return session_windows_.GetTotals(); }
  bool IsDropExempt(uint32_t request_id) const { return drop_exempt_request_ == request_id; }
  Span<const uint32_t> GetSensorPeers(uint32_t camera) const;  // the graph's other cameras on the same sensor
  // Fatal for a metric of 10 or more, and for one that another input group of the camera has used.
  void RecordMetricSample(const NodeInputGroupKeyView& key, uint8_t metric, Duration duration);

 private:
  struct LiteCameraData;

  static constexpr int64_t kNoRequest = -1;

  LiteCameraData* FindCamera(uint32_t camera) const;
  LiteCameraData* FindCameraOrLog(uint32_t camera) const;
  LiteCameraData* FindCameraOfFrame(uint32_t camera, int64_t frame_number) const;
  void FindSensorPeers(const GraphConfiguration& configuration);

  // Neither changes after construction.
  std::vector<uint8_t> camera_id_to_index_;
  std::vector<std::unique_ptr<LiteCameraData>> cameras_;

  std::atomic<uint64_t> session_random_id_;
  std::atomic<uint64_t> session_id_;
  std::atomic<CameraMode> camera_mode_ = CameraMode::kDefault;
  std::atomic<int64_t> drop_exempt_request_ = kNoRequest;
  SessionWindowCounter session_windows_;

  Mutex session_mutex_;
  ThrottlingHistory throttling_ ABSL_GUARDED_BY(session_mutex_);
  std::optional<uint32_t> throttling_owner_ ABSL_GUARDED_BY(session_mutex_);  // the camera whose statistics carry it
  FmcLogicalStats multi_camera_ ABSL_GUARDED_BY(session_mutex_);
};

}  // namespace rezaz
