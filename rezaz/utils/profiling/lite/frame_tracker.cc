/*
 * Follows the frames of one camera from request to response and turns them into drop counts,
 * window counts and latencies. Frames live in slots that later frame numbers reuse, so a slot's
 * frame number tells whether its times still belong to the frame asked for. OnStartOfFrame
 * measures the step from the previous frame, kept in last_; OnResponse adds latencies, frees the
 * slot and records failures. A run of the sensor gathers in interval_ until CloseInterval moves
 * its start and tail windows into counters_, where Fill reads them.
 */
#include "rezaz/utils/profiling/lite/frame_tracker.h"

#include <algorithm>
#include <iterator>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/profiling/camera_performance_analyzer_utils.h"

namespace rezaz {
namespace {

constexpr uint32_t kResponseDelivered = 0;
constexpr uint32_t kResponseFlushed = 4;

// One frame is always lost after stream-on, at this count of the sensor at the latest; it is nobody's fault.
constexpr int64_t kForgivenCounter = 3;

// The sensor frames in a third of a second.
int64_t DropWindow(CameraMode mode) {
  switch (mode) {
    case CameraMode::kVideo1080p60:
    case CameraMode::kVideo4k60: return 20;
    case CameraMode::kSlowMotion120: return 40;
    case CameraMode::kSlowMotion240: return 80;
    default: return 10;
  }
}

uint32_t WholeMilliseconds(double nanoseconds) { return SaturatingCast<uint32_t>(nanoseconds / 1e6); }

}  // namespace

// A recording request covers a single frame in the slow-motion modes too, so that check comes
// first.
uint32_t FramesPerRequest(CameraMode mode, bool video_recording) {
  if (video_recording) return 1;
  if (mode == CameraMode::kSlowMotion120) return 4;
  return mode == CameraMode::kSlowMotion240 ? 8 : 1;
}

// event_counter stays, because OnResponse still reads it after freeing the slot.
void FrameTracker::LiteFrameEntry::Free() {
  frame_number = request_time = start_time = preview_time = kNone;
  video_recording = false;
}

// The times of a frame that was never answered must not become the new one's latencies.
void FrameTracker::LiteFrameEntry::TakeFor(int64_t new_frame_number) {
  if (frame_number != kNone && frame_number != new_frame_number) Free();
  frame_number = new_frame_number;
}

void FrameTracker::OnRequestReceived(int64_t frame_number, int64_t now) {
  LiteFrameEntry& slot = Slot(frame_number);
  slot.TakeFor(frame_number);
  slot.request_time = now;
}

// Has an effect only once the slot carries this frame number, so OnRequestReceived has to come
// first.
void FrameTracker::OnRequestAccepted(int64_t frame_number, const RequestAnalyzerRecord& request) {
  LiteFrameEntry& slot = Slot(frame_number);
  if (slot.frame_number != frame_number) return;
  slot.video_recording = request.video_recording;
  slot.request_id = request.framework_request_id;
  slot.resumes_from_idle = ResumesFromIdle(request, camera_);
}

FrameTracker::SensorGap FrameTracker::OnStartOfFrame(const StartOfFrame& start, CameraMode mode,
                                                     int64_t exempt_request) {
  // A counter that does not rise means a new run, so the old one is closed before this frame is
  // added.
  if (start.event_counter <= last_.event_counter) CloseInterval(mode);

  SensorGap gap{.previous_time = last_.time};
  // last_ must still hold the previous frame here; it is replaced at the end. Skipped frames add
  // no duration, and Fill leaves them out of the average.
  if (IsGapMeaningful(start, exempt_request)) {
    gap.drops = CountDroppedSensorFrames({.current_frame_number = start.frame_number,
                                          .previous_frame_number = last_.frame_number,
                                          .current_event_counter = start.event_counter,
                                          .previous_event_counter = last_.event_counter})
                    .counted;
    AddFrameDuration(start);
    AddSensorDrops(start.event_counter, gap.drops, DropWindow(mode));
  } else {
    ++skipped_frames_;
  }

  // Only the first frame of a batch has a request that takes the slot for it.
  LiteFrameEntry& slot = Slot(start.frame_number);
  const int64_t batch = FramesPerRequest(mode, slot.video_recording);
  // Counters start at 1, so batches of 4 begin at 1, 5 and 9, where the remainder is 1. The other
  // frames claim their slots here, which also clears the times of an older frame.
  if (batch > 1 && start.event_counter % batch != 1) slot.TakeFor(start.frame_number);
  slot.event_counter = start.event_counter;
  slot.start_time = start.time;

  ++counters_.frames;
  counters_.sensor_drops += gap.drops;
  // Drops count as sensor frames, so the sum follows the counter: 100 frames and 4 drops make a
  // run of 104.
  interval_.sensor_frames += int64_t{1} + gap.drops;
  // The latest time is kept, so a start time that goes backwards cannot lengthen the next
  // duration.
  last_ = {start.frame_number, start.event_counter, std::max(last_.time, start.time)};
  return gap;
}

// DropDetector::CountSensorDrops says it for the full analyzer, which also knows when the whole session has paused.
bool FrameTracker::IsGapMeaningful(const StartOfFrame& start, int64_t exempt_request) {
  if (last_.event_counter == kNone || start.event_counter <= last_.event_counter) return false;
  const LiteFrameEntry& slot = Slot(start.frame_number);
  const bool has_request = slot.frame_number == start.frame_number;
  if (has_request && slot.resumes_from_idle) {
    LOG(INFO) << "[CPA] Resume from idle detected for camera " << camera_ << " frame " << start.frame_number
              << ", event_counter=" << start.event_counter << ". Skipping frame drop calculation.";
    return false;
  }
  // After a flushed response, gaps go uncounted until a response with another reason arrives.
  return !last_response_was_flushed_ && !(has_request && slot.request_id == exempt_request);
}

void FrameTracker::AddFrameDuration(const StartOfFrame& start) {
  if (last_.time > 0) {
    frame_duration_sum_ += std::max<int64_t>(start.time - last_.time, 0);
    return;
  }
  LOG(ERROR) << "[CPA] ERROR: duration can't update" << " cam " << camera_ << " because frame " << start.frame_number
             << " last sof is not greater than 0.";
}

// The drops are the counters just below `event_counter`.
void FrameTracker::AddSensorDrops(int64_t event_counter, int64_t drops, int64_t window) {
  // With a window of 20, counter 22 after 2 drops gives the range from 20 up to, but without,
  // min(22, 21) = 21, so 20 counts and 21 does not. With counter 5 after 2 drops, 3 is forgiven
  // and only 4 counts.
  const int64_t first_dropped = event_counter - drops;
  const int64_t end_in_start_window = std::min(event_counter, window + 1);
  if (first_dropped < end_in_start_window) {
    const bool has_forgiven_drop = first_dropped <= kForgivenCounter && kForgivenCounter < end_in_start_window;
    interval_.start_window_drops += end_in_start_window - first_dropped - (has_forgiven_drop ? 1 : 0);
  }
  // The tail is no longer than the window, so the older drops of a long gap cannot matter to it.
  for (int64_t back = 1; back <= std::min(drops, window); ++back) AddDroppedCounter(event_counter - back, window);
}

void FrameTracker::AddDroppedCounter(int64_t event_counter, int64_t window) {
  if (event_counter == kForgivenCounter) return;
  std::set<int64_t>& dropped = interval_.last_dropped_counters;
  dropped.insert(event_counter);
  // The lowest counter goes; the highest ones, as many as the window has frames, are enough for
  // the tail.
  if (std::ssize(dropped) > window) dropped.erase(dropped.begin());
}

void FrameTracker::OnPreviewUpdate(int64_t frame_number, int64_t now) {
  LiteFrameEntry& slot = Slot(frame_number);
  if (slot.frame_number == frame_number) {
    slot.preview_time = std::max(slot.preview_time, now);
    return;
  }
  LOG(ERROR) << "[CPA] ERROR: preview is not updated" << " cam " << camera_ << " for frame " << frame_number
             << ", which is changed by " << slot.frame_number;
}

// Returns the start time of a frame that failed, or kNone if its slot holds another frame, and
// nullopt for a delivered or flushed one.
std::optional<int64_t> FrameTracker::OnResponse(int64_t frame_number, uint32_t reason, CameraMode mode, int64_t now) {
  last_response_was_flushed_ = reason == kResponseFlushed;
  LiteFrameEntry& slot = Slot(frame_number);
  int64_t start_time = kNone;
  if (slot.frame_number == frame_number) {
    AddLatencies(slot, reason == kResponseDelivered, now);
    start_time = slot.start_time;
    slot.Free();
  } else if (reason == kResponseDelivered && FramesPerRequest(mode, slot.video_recording) == 1) {
    LOG(ERROR) << "[CPA] ERROR: response is not updated" << " cam " << camera_ << " normal frame " << frame_number
               << ", which is changed by " << slot.frame_number;
  }
  if (reason == kResponseDelivered || reason == kResponseFlushed) return std::nullopt;

  ++counters_.framework_drops;
  const int64_t window = DropWindow(mode);
  if (slot.event_counter >= 1 && slot.event_counter <= window && slot.event_counter != kForgivenCounter)
    ++interval_.start_window_drops;
  AddDroppedCounter(slot.event_counter, window);
  return start_time;
}

// A failed frame still has a response latency but no preview latency. A time of 0 or less means
// that the step was not recorded.
void FrameTracker::AddLatencies(const LiteFrameEntry& frame, bool delivered, int64_t now) {
  if (frame.request_time > 0) request_to_response_.Add(now - frame.request_time);
  if (!delivered || frame.preview_time <= 0) return;
  if (frame.request_time > 0) request_to_preview_.Add(frame.preview_time - frame.request_time);
  if (frame.start_time > 0) start_to_preview_.Add(frame.preview_time - frame.start_time);
}

// In a short interval the start window comes first, and the tail gets what is left.
void FrameTracker::CloseInterval(CameraMode mode) {
  const int64_t window = DropWindow(mode);
  // A run of 25 frames with a window of 20 gives 20 to the start and the other 5 to the tail.
  const int64_t start_frames = std::min(interval_.sensor_frames, window);
  counters_.start_window_frames += start_frames;
  counters_.tail_window_frames += std::min(interval_.sensor_frames - start_frames, window);
  counters_.start_window_drops += interval_.start_window_drops;

  const std::set<int64_t>& dropped = interval_.last_dropped_counters;
  // Counters start at 1, so sensor_frames stands for the last one. With a window of 20, the tail
  // of 100 frames begins after 80; that of 25 begins after 20 and not after 5, so no drop falls in
  // both windows.
  const int64_t last_before_tail = std::max(interval_.sensor_frames - window, window);
  counters_.tail_window_drops += std::distance(dropped.upper_bound(last_before_tail), dropped.end());
  interval_ = {};
}

// The windows of a run still open are not in counters_, so CloseInterval has to come first if they
// are to count.
void FrameTracker::Fill(CameraSessionStats& stats) const {
  stats.frames = counters_.frames;
  stats.expected_frames = counters_.frames + counters_.sensor_drops;
  // Requests can fail before their frames start.
  stats.delivered_frames = counters_.frames - std::min(counters_.frames, counters_.framework_drops);
  // Also keeps the divisor above zero. With 98 delivered frames and 1 skipped, the sum is divided
  // by 97.
  if (stats.delivered_frames > skipped_frames_) {
    const int64_t average_ns = frame_duration_sum_ / (stats.delivered_frames - skipped_frames_);
    stats.average_frame_duration_ms = SaturatingCast<int32_t>(static_cast<float>(average_ns) / 1e6f);
  }

  stats.start_window_frames = counters_.start_window_frames;
  stats.tail_window_frames = counters_.tail_window_frames;
  stats.start_window_drops = counters_.start_window_drops;
  stats.tail_window_drops = counters_.tail_window_drops;

  stats.request_to_response_count = request_to_response_.count();
  stats.mean_request_to_response_ms = WholeMilliseconds(request_to_response_.mean());
  stats.sof_to_preview_count = start_to_preview_.count();
  stats.mean_sof_to_preview_ms = WholeMilliseconds(start_to_preview_.mean());
  stats.stddev_sof_to_preview_ms = WholeMilliseconds(start_to_preview_.StandardDeviation());
  stats.request_to_preview_count = request_to_preview_.count();
  stats.mean_request_to_preview_ms = WholeMilliseconds(request_to_preview_.mean());
  stats.stddev_request_to_preview_ms = WholeMilliseconds(request_to_preview_.StandardDeviation());
}

}  // namespace rezaz
