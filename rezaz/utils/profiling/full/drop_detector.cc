/*
 * Turns one camera's requests, starts of frame and responses into drop counts. A request sets the
 * role, mode and pause flags of its frame. The start of frame compares the sensor's counter with
 * that of the frame before, notes the gap in the frame and opens a new segment where role, mode or
 * counter breaks off. The response then adds the gap and the drop reason to a window of 30 frames
 * and to the segment, so the gap must be in the frame by then. Logs and trace triggers are queued
 * in PostActions.
 */
#include "rezaz/utils/profiling/full/drop_detector.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/utils/profiling/camera_performance_analyzer_utils.h"

namespace rezaz {
namespace {

constexpr int32_t kFrequentDrops = 10;
constexpr int32_t kLargeSensorSkip = 3;
constexpr uint8_t kCaptureIntentCustom = 0;

// Indexed by DropReason, so the order must follow that enum.
constexpr std::string_view kDropReasonNames[] = {"UNKNOWN",        "NONE",  "EARLY_METADATA",
                                                 "FINAL_METADATA", "IMAGE", "FLUSHED"};

struct ReportStage {
  uint32_t number;
  std::string_view name;
};
// The numbers leave out 1 and 4, so they cannot be computed from the index: the entry at index 3
// is reported as 5.
constexpr ReportStage kReportStages[] = {  // by LateConfigurationStage
    {0, "NONE"},
    {2, "SENSOR"},
    {3, "RAW_PREPROCESSOR"},
    {5, "CAMERA_INTERFACE"},
    {6, "STATISTICS"},
    {7, "FRONT_END_CONTROLLER"},
    {8, "OTHER"}};
constexpr std::string_view kLateCauseNames[] = {"UNSPECIFIED", "KERNEL_DELAY", "SYNCHRONIZATION", "LATE_REQUEST"};
constexpr uint32_t kSynchronization = 2;
constexpr uint32_t kLateRequest = 3;

// A response's reason is one less than its DropReason: 0 becomes kNone, and 3 becomes the value
// that kDropReasonNames calls IMAGE. Reasons from kFlushed's own value upwards have no counterpart
// and become kUnknown, which counts as a drop.
DropReason ToDropReason(uint32_t response_reason) {
  return response_reason < EnumToValue(DropReason::kFlushed) ? static_cast<DropReason>(response_reason + 1)
                                                             : DropReason::kUnknown;
}

std::string_view RoleName(const RequestAnalyzerRecord& request, uint32_t camera) {
  if (request.leader_camera == camera) return "leader";
  return request.follower_camera == camera ? "follower" : "N/A";
}

// The text is built by the caller and moved into the action, which therefore needs nothing of the
// frame when it runs.
void LogInfoLater(PostActions& post, std::string text) {
  post.Add([text = std::move(text)] { LOG(INFO) << text; });
}

void LogErrorLater(PostActions& post, std::string text) {
  post.Add([text = std::move(text)] { LOG(ERROR) << text; });
}

}  // namespace

// Compares the request with the one before it, whose values the exchanges replace. The flags begin
// as false, so a first request that makes this camera leader already counts as a role change. This
// assigns follows_skip, so it must run before OnLateConfiguration(), which adds to it.
bool DropDetector::OnRequestAccepted(FrameRecord& frame, bool follows_pause) {
  const RequestAnalyzerRecord& request = frame.request;
  const bool was_leader = std::exchange(is_leader_, request.leader_camera == camera_);
  const bool was_follower = std::exchange(is_follower_, request.follower_camera == camera_);
  frame.role_changed = was_leader != is_leader_ || was_follower != is_follower_;
  frame.follows_skip = follows_pause;
  frame.mode_changed = std::exchange(video_recording_, request.video_recording) != request.video_recording;
  return request.capture_intent == kCaptureIntentCustom;
}

bool DropDetector::OnStartOfFrame(FrameRecord& frame, int64_t event_counter, bool exempt, PostActions& post) {
  // Taken before SkipStartOfFrame() overwrites the previous counter. A counter that stands still
  // or goes back, as from 10 to 1, means a new segment and not a gap.
  const bool counter_not_advanced = event_counter <= previous_event_counter_;
  frame.has_started = false;
  CountSensorDrops(frame, event_counter, exempt, post);
  SkipStartOfFrame(frame.frame_number, event_counter);

  const RequestAnalyzerRecord& request = frame.request;
  const bool breaks_segment = frame.mode_changed || frame.role_changed || counter_not_advanced;
  // The first start of frame needs a segment too, but that alone is no reason to keep the frames
  // around it.
  if (breaks_segment || segments_.list().empty()) {
    segments_.Start({.first_frame = frame.frame_number,
                     .last_frame = frame.frame_number,
                     .video_recording = request.video_recording,
                     .is_leader = request.leader_camera == camera_,
                     .is_follower = request.follower_camera == camera_,
                     .first_request_id = request.framework_request_id,
                     .last_request_id = request.framework_request_id});
  }
  // Its response came first, and could not place the frame without a shutter time.
  if (frame.drop_reason == DropReason::kFlushed) {
    segments_.Find(frame.frame_number).Include(frame.frame_number, frame.shutter_time);
  }
  return breaks_segment || frame.counted_sensor_drops > 0;
}

void DropDetector::SkipStartOfFrame(int64_t frame_number, int64_t event_counter) {
  previous_frame_number_ = frame_number;
  previous_event_counter_ = event_counter;
}

// When a gap counts is also said by FrameTracker::IsGapMeaningful, for the lite analyzer.
void DropDetector::CountSensorDrops(FrameRecord& frame, int64_t event_counter, bool exempt, PostActions& post) const {
  // flushed_ holds from a flushed response until the next response of another kind, so a gap seen
  // in between is not counted.
  if (flushed_ || exempt) {
    std::vector<std::string_view> reasons;
    if (flushed_) reasons.push_back("CameraFlushed");
    if (exempt) reasons.push_back("ResumedRepeatingRequest");
    LogInfoLater(post, StrCat("[CPA] Skip sensor drop computation for frame_number=", frame.frame_number, " on camera ",
                              camera_, ", skip_reason(s)=", StrJoin(reasons, ", ")));
    return;
  }
  const RequestAnalyzerRecord& request = frame.request;
  if (previous_event_counter_ == kUnknownCounter || event_counter <= previous_event_counter_ ||
      ResumesFromIdle(request, camera_)) {
    return;
  }

  // The gap is what the counter advanced beyond the frame number: from frame 5 to 7 with counters
  // 10 to 15, that is 5 - 2 = 3.
  const SensorDropCount drops = CountDroppedSensorFrames({.current_frame_number = frame.frame_number,
                                                          .previous_frame_number = previous_frame_number_,
                                                          .current_event_counter = event_counter,
                                                          .previous_event_counter = previous_event_counter_});
  frame.has_started = drops.raw > drops.counted;
  // A gap after a pause or a deliberate skip is no loss, but stays visible in the raw count.
  frame.counted_sensor_drops = frame.follows_skip ? 0 : drops.counted;
  frame.raw_sensor_drops = drops.raw;
  if (drops.raw > drops.counted) {
    LogInfoLater(post, StrCat("[CPA] ignoring a single unavoidably dropped sensor frame between the first and second "
                              "frames after stream on for camera ",
                              camera_));
  }
  // Tests the count before follows_skip cleared it, so an excused gap is still logged, as
  // information instead of an error.
  if (drops.counted > 0) {
    (frame.follows_skip ? LogInfoLater : LogErrorLater)(
        post, StrCat("[CPA] detected ", drops.counted, " dropped sensor frame(s) between frames ",
                     previous_frame_number_, " and ", frame.frame_number, " on camera ", camera_, " request ",
                     request.framework_request_id, " zoom ratio ", request.zoom_ratio, " lead ", request.leader_camera,
                     " follower ", request.follower_camera));
  }
}

bool DropDetector::OnLateConfiguration(FrameRecord& frame, LateConfigurationStage stage, uint32_t cause,
                                       PostActions& post) {
  if (EnumToValue(stage) >= std::size(kReportStages)) return false;
  const ReportStage& report_stage = kReportStages[EnumToValue(stage)];
  frame.late_configurations.Add({report_stage.number, cause});
  // CountSensorDrops() reads follows_skip, so this excuses the gap before the frame if it comes
  // ahead of the start of frame.
  frame.follows_skip |= cause == kSynchronization;
  // The exchange uses up the neighbour's start: one late request is excused by it, and the next
  // one is an error again.
  if (cause == kLateRequest) frame.follows_skip |= std::exchange(neighbour_started_, false);
  // A frame that follows a skip may still be late for another cause, such as KERNEL_DELAY, and
  // that remains an error.
  const bool is_normal = frame.follows_skip && (cause == kSynchronization || cause == kLateRequest);
  (is_normal ? LogInfoLater : LogErrorLater)(
      post, StrCat("[CPA] frame ", frame.frame_number, " on camera ", camera_, " late configured: ", report_stage.name,
                   " (", cause < std::size(kLateCauseNames) ? kLateCauseNames[cause] : "OTHER", ")"));
  return true;
}

bool DropDetector::OnFrameworkResponse(FrameRecord& frame, uint32_t reason, PostActions& post) {
  frame.drop_reason = ToDropReason(reason);
  flushed_ = frame.drop_reason == DropReason::kFlushed;
  // A flush is not a drop, while an unknown reason is.
  frame.dropped = frame.drop_reason != DropReason::kNone && !flushed_;

  UpdateDropWindow(frame, post);
  if (frame.counted_sensor_drops >= kLargeSensorSkip && IsCameraTraceOn()) {
    post.Add([] { CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.large-sensor-skip"); });
  }
  CountInSegment(frame);
  if (!frame.dropped) return flushed_;

  if (video_recording_) SetTraceCounter(StrCat("VideoFrameDropCounter:Cam", camera_), ++video_frame_drops_);
  LogErrorLater(
      post,
      StrCat("[CPA] frame ", frame.frame_number, " on camera ", camera_, " (role: ", RoleName(frame.request, camera_),
             "), reported to upper layer as dropped, reason: ", kDropReasonNames[EnumToValue(frame.drop_reason)]));
  return true;
}

void DropDetector::UpdateDropWindow(const FrameRecord& frame, PostActions& post) {
  const int32_t drops = frame.counted_sensor_drops + frame.dropped;
  // The slot still holds the drops of the frame that last used it, so the sum changes by the
  // difference: frame 31 replaces frame 1 in slot 1. A second response for the same frame replaces
  // its count and does not add to it.
  drop_window_.sum += drops - std::exchange(drop_window_.slots[frame.frame_number % drop_window_.slots.size()], drops);
  saw_frequent_drops_ = drop_window_.sum >= kFrequentDrops;
  if (!saw_frequent_drops_) return;

  post.Add([sum = drop_window_.sum] {
    LOG_EVERY_N_SEC(WARNING, 5) << "[CPA] detected frequent frame drops: " << sum << " dropped frames in the last "
                                << kFrequentDrops << " frames.";
    CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.frequent-frame-drops");
  });
  // Starting from zero, the next trigger needs ten new drops. The action above has its own copy of
  // the sum, and saw_frequent_drops_ stays true until the next response.
  drop_window_ = {};
}

void DropDetector::CountInSegment(const FrameRecord& frame) {
  FrameSegment& segment = segments_.Find(frame.frame_number);
  // Some cameras never have shutter times. A flushed frame without one may not have begun; OnStartOfFrame() counts it.
  if (frame.shutter_time > 0 || frame.drop_reason != DropReason::kFlushed) {
    segment.Include(frame.frame_number, frame.shutter_time);
    // Minimum and maximum keep the range right when responses come out of order.
    segment.first_request_id = std::min(segment.first_request_id, frame.request.framework_request_id);
    segment.last_request_id = std::max(segment.last_request_id, frame.request.framework_request_id);
  }
  // Counted even if the frame was not placed above. OnStartOfFrame() later places it without
  // counting it again.
  segment.flushed_frames += frame.drop_reason == DropReason::kFlushed;
  segment.dropped_frames += frame.dropped;
  segment.counted_sensor_drops += frame.counted_sensor_drops;
  segment.raw_sensor_drops += frame.raw_sensor_drops;
}

}  // namespace rezaz
