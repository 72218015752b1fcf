// Detects the faces of all sessions on a few threads, and bounds the time for which a frame waits for its own. The
// sessions are served in turn, so that a busy one does not hold up the others.
//
//   auto session = pool->AddSession(std::move(engine));
//   auto faces = session->Process(input, Milliseconds(20));
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/controllers/face_detection/face_detection_engine.h"

namespace rezaz {

// Thread-safe.
class FaceDetectionThreadPool : public std::enable_shared_from_this<FaceDetectionThreadPool> {
 public:
  static constexpr int32_t kMaxNumberOfThreads = 7;

  // Keeps the pool. Its end waits for a detection that is running, and forgets one that is not.
  class Session {
   public:
    virtual ~Session() = default;

    // From one thread at a time. The latest earlier result when this one fails or takes longer than the timeout; it
    // then serves later frames.
    virtual std::shared_ptr<const FaceDetections> Process(const FaceDetectionContextInput& input, Duration timeout) = 0;
  };

  // With threads of its own, from 1 to the maximum. Another number is fatal.
  FaceDetectionThreadPool(int32_t number_of_threads, std::string_view name);

  // On the device's pool for external tasks. The count of time-outs is logged at the end.
  FaceDetectionThreadPool(std::shared_ptr<ExternalTaskController> external_tasks, bool count_timeouts);
  ~FaceDetectionThreadPool();

  std::unique_ptr<Session> AddSession(std::unique_ptr<FaceDetectionEngine> engine);

 private:
  class Queue;
  class SessionImpl;

  void Submit();

  const std::shared_ptr<Queue> queue_;  // shared with the tasks, which may come after the pool's end
  const std::shared_ptr<ExternalTaskController> external_tasks_;
  std::unique_ptr<ThreadPool> threads_;  // null with external tasks
};

}  // namespace rezaz
