// Owns the device's face detectors and lends one to each session.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/face_detection/face_detection_controller.h"

namespace rezaz {

class FaceDetectionEngine;
class FaceDetectionStateTracker;
class FaceDetectionThreadPool;

class EnsembleFaceDetectionController final : public FaceDetectionController {
 public:
  // Makes the engines of a test in place of the detectors'.
  using EngineFactory = std::function<std::unique_ptr<FaceDetectionEngine>()>;

  struct Options {
    int32_t detector_count = 1;                              // sessions that can detect at once
    std::shared_ptr<ExternalTaskController> external_tasks;  // null: threads of its own
    bool use_thread_pool = true;                             // false: a thread for each session, or none
    EngineFactory engine_factory = nullptr;
  };

  // The detectors are loaded here, in the background, so that no session has to wait for one.
  explicit EnsembleFaceDetectionController(Options options);
  ~EnsembleFaceDetectionController() override;

  std::string GetName() const override { return "ensemble-face-detection-controller"; }

  // ResourceExhausted while all detectors are lent. The context may outlive the controller.
  StatusOr<std::unique_ptr<FaceDetectionContext>> AcquireContext(const FaceDetectionContextOptions& options) override;

  // 4:3 or 16:9, whichever is nearer.
  Size GetExpectedScaledImageSize(Size picture) const override;
  Size GetFdInferenceScaledImageSize() const override { return {320, 320}; }

 private:
  class Context;
  class DetectorPool;

  std::shared_ptr<FaceDetectionThreadPool> GetThreadPool();
  std::shared_ptr<FaceDetectionStateTracker> GetStateTracker(bool wanted);

  const Options options_;
  const std::shared_ptr<DetectorPool> detectors_;

  Mutex mutex_;
  std::weak_ptr<FaceDetectionThreadPool> thread_pool_ ABSL_GUARDED_BY(mutex_);  // lives as long as a session
  std::shared_ptr<FaceDetectionStateTracker> tracker_ ABSL_GUARDED_BY(mutex_);  // from the first session that wants it
};

}  // namespace rezaz
