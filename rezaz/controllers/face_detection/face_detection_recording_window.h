#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/controllers/face_detection/face_detection_controller.h"
#include "rezaz/controllers/face_detection/face_detection_state_tracker.h"

namespace rezaz {

// Picks the frames whose detector states are worth recording: the second after focus has begun to settle in a video. A
// member of one session, and not thread-safe.
class FaceDetectionRecordingWindow {
 public:
  explicit FaceDetectionRecordingWindow(FaceDetectionStateTracker& tracker) : writer_(tracker) {}
  ~FaceDetectionRecordingWindow() { writer_.Append(std::move(entries_)); }

  // Whether the frame is to be recorded. `now` is in ns of the boot clock.
  bool Update(const FaceDetectionContextInput& input, int64_t now);

  // With what was found in the frame, once it is known.
  void Finish(const FaceDetectionContextInput& input, const FaceDetections& found, bool record);

 private:
  void Stop(int64_t now);

  FaceDetectionStateTracker::Writer writer_;
  std::vector<FaceDetectionStateDataEntry> entries_;  // of the latest recording
  bool recording_ = false;
  int64_t start_frame_ = 0;                // of the recording
  std::optional<int64_t> last_stop_time_;  // ns
  bool forced_ = false;                    // once asked for, for the rest of the session
  bool was_video_request_ = false;
  bool flush_pending_ = false;  // a video has ended, so its recording is complete
  uint8_t previous_af_state_ = 0;
};

}  // namespace rezaz
