#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/face_detection/face_detection_controller.h"

namespace rezaz {

// Runs a detector on one image after the other, for as long as it takes.
class FaceDetectionEngine {
 public:
  virtual ~FaceDetectionEngine() = default;
  virtual StatusOr<FaceDetections> Process(const FaceDetectionContextInput& input) = 0;
};

// What an engine found last, for the frames that cannot wait for their own detection. Thread-safe.
class LastFaceDetections {
 public:
  void Store(const FaceDetectionContextInput& input, FaceDetections found) {
    MutexLock lock(mutex_);
    if (!found.reused) shutter_notification_ = input.shutter_notification;
    found.shutter_notification = shutter_notification_;
    found_ = std::make_shared<const FaceDetections>(std::move(found));
    frame_number_ = input.frame_number;
  }

  // Marked as reused unless it was found in that frame. Never null.
  std::shared_ptr<const FaceDetections> Get(int64_t frame_number) const {
    MutexLock lock(mutex_);
    if (frame_number == frame_number_) return found_;
    auto reused = std::make_shared<FaceDetections>(*found_);
    reused->reused = true;
    return reused;
  }

 private:
  mutable Mutex mutex_;
  std::shared_ptr<const FaceDetections> found_ ABSL_GUARDED_BY(mutex_) = std::make_shared<const FaceDetections>();
  std::optional<int64_t> frame_number_ ABSL_GUARDED_BY(mutex_);  // in which they were found
  std::shared_ptr<ShutterNotification> shutter_notification_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
