#pragma once

#include <atomic>
#include <memory>
#include <string_view>

#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/controllers/face_detection/face_detection_engine.h"

namespace rezaz {

// Runs one session's engine on a thread of its own, one image at a time, so that no frame waits longer than it may.
// Process comes from one thread at a time. The end waits for a running detection.
class AsyncFaceDetectionEngine {
 public:
  // An empty name: there is no thread, and every call takes as long as the detection.
  AsyncFaceDetectionEngine(std::unique_ptr<FaceDetectionEngine> engine, std::string_view thread_name);

  // Fails only without the thread, with the engine's error.
  StatusOr<std::shared_ptr<const FaceDetections>> Process(const FaceDetectionContextInput& input, Duration timeout);

 private:
  Status Detect(const FaceDetectionContextInput& input);

  const std::unique_ptr<FaceDetectionEngine> engine_;
  LastFaceDetections last_;
  std::atomic<bool> busy_ = false;
  std::unique_ptr<ThreadPool> worker_;  // ends first
};

}  // namespace rezaz
