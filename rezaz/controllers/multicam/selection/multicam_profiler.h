// Measures how smooth a session's changes of camera are: the gap between the frames before and after a change of lead,
// and how long a new follower takes to run in step. Logs what it found when it goes. Thread-safe.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {

class MulticamProfiler {
 public:
  static constexpr uint32_t kLeadTransitions = 1, kSofSync = 2;  // bits of the mode

  struct CaptureResultUpdate {
    bool is_lead = true;
    bool drop = false;
    int64_t sof = 0;  // start of readout, ns
    int64_t frame_duration = 0;
  };

  // Null for mode 0.
  static std::shared_ptr<MulticamProfiler> Create(uint32_t mode);
  explicit MulticamProfiler(uint32_t mode);
  ~MulticamProfiler();

  // With the lead's state. Only the latest requests are remembered.
  Status TrackRequest(int64_t request_id, const MulticamState& state);
  Status UpdateCaptureResult(int64_t request_id, const CaptureResultUpdate& update);

  // A stretch of requests in which 3A kept the tele from leading.
  void RecordZoomEpisode(uint32_t frames, float peak_zoom_ratio);
  void CountMacroSwitch();

  void ReportToAnalyzer(CpaHandle analyzer);

 private:
  struct RunningMoments {
    void Add(double sample);
    double variance() const { return squares / count; }

    uint32_t count = 0;
    double minimum = INFINITY, maximum = -INFINITY, mean = 0, squares = 0;
  };

  struct RequestRecord {
    MulticamState state;
    std::optional<CaptureResultUpdate> lead, follower;
  };

  struct TransitionStats {
    uint32_t long_latency_count = 0;
    RunningMoments latency_ns;
  };

  struct SofSyncStats {
    RunningMoments frames, time_ns;
  };

  using CameraPair = std::pair<uint32_t, uint32_t>;

  void ProfileLeadTransition(const RequestRecord& previous, const RequestRecord& current)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void TrackSofSync(const MulticamState& previous, const RequestRecord& current) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const uint32_t mode_;
  const Duration latency_threshold_;
  const bool debug_log_;

  Mutex mutex_;
  std::map<int64_t, RequestRecord> requests_ ABSL_GUARDED_BY(mutex_);
  std::map<CameraPair, TransitionStats> transitions_ ABSL_GUARDED_BY(mutex_);  // from, to
  std::map<CameraPair, SofSyncStats> syncs_ ABSL_GUARDED_BY(mutex_);           // lead, follower
  std::optional<RequestRecord> sensor_sof_sync_tracking_start_ ABSL_GUARDED_BY(mutex_);
  std::vector<uint32_t> zoom_episode_frames_ ABSL_GUARDED_BY(mutex_);
  std::vector<float> zoom_episode_peak_zoom_ratios_ ABSL_GUARDED_BY(mutex_);
  uint32_t macro_lead_vote_count_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
