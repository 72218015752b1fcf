#include "rezaz/controllers/face_detection/face_detection_recording_window.h"

#include <utility>

#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

constexpr uint8_t kScanning = ANDROID_CONTROL_AF_STATE_PASSIVE_SCAN;
constexpr uint8_t kFocused = ANDROID_CONTROL_AF_STATE_PASSIVE_FOCUSED;
constexpr int64_t kLastFrame = 29;  // of a recording, counted from 0
constexpr int64_t kPauseNanoseconds = 5'000'000'000;

}  // namespace

void FaceDetectionRecordingWindow::Stop(int64_t now) {
  recording_ = false;
  last_stop_time_ = now;
}

bool FaceDetectionRecordingWindow::Update(const FaceDetectionContextInput& input, int64_t now) {
  if (!input.is_video_request && !input.force_state_tracking && !forced_ && !recording_) return false;
  forced_ = forced_ || input.force_state_tracking;
  const bool is_video = input.is_video_request.value_or(false);
  if (forced_ || is_video) {
    const uint8_t af_state = input.af_state.value_or(kScanning);
    const bool rested = !last_stop_time_ || now - *last_stop_time_ >= kPauseNanoseconds;
    if (af_state == kFocused && previous_af_state_ == kScanning && rested && !recording_) {
      entries_.clear();
      recording_ = true;
      start_frame_ = input.frame_number;
    } else if (af_state == kScanning && previous_af_state_ == kFocused && recording_) {
      Stop(now);
    }
    previous_af_state_ = af_state;
  }
  if (was_video_request_ && !is_video) {
    flush_pending_ = true;
    if (recording_) Stop(now);
  } else if (recording_ && input.frame_number - start_frame_ > kLastFrame) {
    Stop(now);
  }
  was_video_request_ = is_video;
  return recording_;
}

void FaceDetectionRecordingWindow::Finish(const FaceDetectionContextInput& input, const FaceDetections& found,
                                          bool record) {
  if (std::exchange(flush_pending_, false)) writer_.Append(std::exchange(entries_, {}));
  if (!record) return;
  FaceDetectionStateDataEntry entry;
  entry.set_serialized_face_detection_state(found.detector_state);
  entry.set_frame_number(static_cast<int32_t>(input.frame_number));
  if (input.request_metadata != nullptr) {
    if (const auto state = GetMulticamState(*input.request_metadata); state.ok()) {
      entry.set_lead_camera_id(static_cast<int32_t>(state->lead_camera_id));
      entry.add_follower_camera_id(static_cast<int32_t>(state->first_follower()));
    }
  }
  if (const auto& shutter = input.shutter_notification; shutter != nullptr) {
    if (const StatusOr<int64_t> start = shutter->GetStartOfExposureTimestamp(); start.ok()) {
      entry.set_start_of_frame_ns(*start);
      if (!entries_.empty()) entries_.back().set_end_of_frame_ns(*start);
    }
  }
  entries_.push_back(std::move(entry));
}

}  // namespace rezaz
