// Follows the frames of one camera from request to response, for the lite analyzer: how many were lost, by the sensor
// or towards the framework, and how long the others took.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <set>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/profiling/moment_stats.h"

namespace rezaz {

// In slow motion one preview request stands for a batch of sensor frames; a recording has a request for each.
uint32_t FramesPerRequest(CameraMode mode, bool video_recording);

struct FrameCounters {
  uint32_t frames = 0;  // that started
  uint32_t sensor_drops = 0;
  uint32_t framework_drops = 0;
  // The first and the last third of a second of each closed streaming interval.
  uint32_t start_window_frames = 0;
  uint32_t tail_window_frames = 0;
  uint32_t start_window_drops = 0;
  uint32_t tail_window_drops = 0;
};

// A streaming interval lasts as long as the sensor's counter advances. Frame numbers are not negative, times are
// boot-clock nanoseconds, and -1 is a time that is not known. Not thread-safe.
class FrameTracker {
 public:
  static constexpr int64_t kNone = -1;

  struct StartOfFrame {
    int64_t frame_number = kNone;
    int64_t event_counter = kNone;  // the sensor's own count of frames
    int64_t time = kNone;
  };

  struct SensorGap {  // before a start of frame
    int64_t previous_time = kNone;
    uint32_t drops = 0;
  };

  explicit FrameTracker(uint32_t camera) : camera_(camera) {}

  void OnRequestReceived(int64_t frame_number, int64_t now);
  void OnRequestAccepted(int64_t frame_number, const RequestAnalyzerRecord& request);
  // A gap before the frame of `exempt_request` is no drop; negative for none.
  SensorGap OnStartOfFrame(const StartOfFrame& start, CameraMode mode, int64_t exempt_request);
  void OnSensorUsedElsewhere() { last_.event_counter = kNone; }  // the next gap is no drop
  void OnPreviewUpdate(int64_t frame_number, int64_t now);
  // When the response is a drop: the time at which its frame started.
  std::optional<int64_t> OnResponse(int64_t frame_number, uint32_t reason, CameraMode mode, int64_t now);
  void CloseInterval(CameraMode mode);

  const FrameCounters& counters() const { return counters_; }
  void Fill(CameraSessionStats& stats) const;  // frames, drops and latencies

 private:
  struct LiteFrameEntry {
    int64_t frame_number = kNone;  // kNone: the slot is free
    bool video_recording = false;
    int64_t request_time = kNone;
    int64_t start_time = kNone;
    int64_t preview_time = kNone;
    uint32_t request_id = 0;
    int64_t event_counter = kNone;
    bool resumes_from_idle = false;

    void Free();
    void TakeFor(int64_t new_frame_number);
  };

  struct Interval {
    int64_t sensor_frames = 0;  // with the dropped ones
    uint32_t start_window_drops = 0;
    std::set<int64_t> last_dropped_counters;  // at most a window of them
  };

  LiteFrameEntry& Slot(int64_t frame_number) { return slots_[frame_number % slots_.size()]; }
  bool IsGapMeaningful(const StartOfFrame& start, int64_t exempt_request);
  void AddFrameDuration(const StartOfFrame& start);
  void AddSensorDrops(int64_t event_counter, int64_t drops, int64_t window);
  void AddDroppedCounter(int64_t event_counter, int64_t window);
  void AddLatencies(const LiteFrameEntry& frame, bool delivered, int64_t now);

  uint32_t camera_;
  FrameCounters counters_;
  Interval interval_;
  std::array<LiteFrameEntry, 128> slots_;  // a frame takes over the slot of an older one that is still there
  StartOfFrame last_;
  bool last_response_was_flushed_ = false;

  int64_t frame_duration_sum_ = 0;
  uint32_t skipped_frames_ = 0;  // whose gap was not looked at, so that they are not in the sum
  MomentStats<int64_t> request_to_response_;
  MomentStats<int64_t> request_to_preview_;
  MomentStats<int64_t> start_to_preview_;
};

}  // namespace rezaz
