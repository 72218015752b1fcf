/*
 * Answers each call of Process from the stored results, which Detect updates either on the
 * caller's thread or on the worker. With a worker, a late, failed or skipped detection therefore
 * shows as an older result and not as an error.
 */
#include "rezaz/controllers/face_detection/async_face_detection_engine.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

AsyncFaceDetectionEngine::AsyncFaceDetectionEngine(std::unique_ptr<FaceDetectionEngine> engine,
                                                   std::string_view thread_name)
    : engine_(std::move(engine)) {
  if (thread_name.empty()) return;
  worker_ = std::make_unique<ThreadPool>(1, thread_name);
  LOG(INFO) << "Face detection worker thread enabled";
}

Status AsyncFaceDetectionEngine::Detect(const FaceDetectionContextInput& input) {
  ASSIGN_OR_RETURN(FaceDetections found, engine_->Process(input));
  last_.Store(input, std::move(found));
  return OkStatus();
}

StatusOr<std::shared_ptr<const FaceDetections>> AsyncFaceDetectionEngine::Process(
    const FaceDetectionContextInput& input, Duration timeout) {
  if (worker_ == nullptr) {
    RETURN_IF_ERROR(Detect(input));
    return last_.Get(input.frame_number);
  }
  // The exchange tests and claims in one step; a frame that finds a detection running is not
  // queued.
  if (busy_.exchange(true)) {
    LOG_EVERY_N_SEC(INFO, 1) << "Face detection Will return last valid result since the process state is not idle.";
    return last_.Get(input.frame_number);
  }
  const auto done = std::make_shared<SoftwareFence>();  // the detection may outlast the wait
  // The input is captured by value, since the caller may have left before the detection ends.
  worker_->Schedule([this, input, done] {
    const Status status = Detect(input);
    // Cleared before the signal, so a caller that is woken by it does not find the engine busy
    // with its next frame.
    busy_ = false;
    done->Signal(status);
  });
  if (const Status status = Fence::WaitWithTimeout(done.get(), timeout); !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "the workload can not be finished successfully in time: " << status
                                << " Will return last valid result instead.";
  }
  return last_.Get(input.frame_number);
}

}  // namespace rezaz
