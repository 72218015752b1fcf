#include "rezaz/controllers/face_detection/face_detection_thread_pool.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/external_task/external_task.h"

namespace rezaz {
namespace {

constexpr char kTaskName[] = "FDThreadPool";

struct Request {
  FaceDetectionContextInput input;
  std::shared_ptr<SoftwareFence> done;
};

struct Detection {
  const std::unique_ptr<FaceDetectionEngine> engine;
  LastFaceDetections last = {};

  // Guarded by the queue.
  std::optional<Request> pending = {};  // at most one, so that a slow detector does not work on old frames
  bool running = false;
};

}  // namespace

class FaceDetectionThreadPool::Queue {
 public:
  explicit Queue(bool count_timeouts) : count_timeouts_(count_timeouts) {}
  ~Queue() {
    if (!count_timeouts_) return;
    const float percent = requests_ > 0 ? 100.f * timeouts_ / requests_ : 0;
    LOG(INFO) << "Total requests count: " << requests_ << ", timeout requests count: " << timeouts_
              << ", timeout ratio: " << percent;
  }

  void Add(Detection* detection) {
    MutexLock lock(mutex_);
    detections_.push_back(detection);
  }

  void Remove(Detection* detection) {
    MutexLock lock(mutex_);
    detection->pending.reset();
    while (detection->running) finished_.Wait(mutex_);
    detections_.remove(detection);
  }

  // False while an earlier request still waits for a thread.
  bool Push(Detection& detection, Request request) {
    MutexLock lock(mutex_);
    if (detection.pending) return false;
    detection.pending = std::move(request);
    return true;
  }

  // Detects until nothing can be taken. A request that comes while its session's detector runs is taken by the thread
  // that runs it.
  void Work() {
    for (;;) {
      auto [detection, request] = Take();
      if (detection == nullptr) return;
      StatusOr<FaceDetections> found = detection->engine->Process(request.input);
      if (found.ok()) detection->last.Store(request.input, *std::move(found));
      request.input = {};  // its image may not outlive the session, whose graph owns the memory
      {
        MutexLock lock(mutex_);
        detection->running = false;  // the session may end from here on
        finished_.SignalAll();
      }
      request.done->Signal(found.status());
    }
  }

  void Count(bool in_time) {
    ++requests_;
    if (!in_time) ++timeouts_;
  }

 private:
  std::pair<Detection*, Request> Take() {
    MutexLock lock(mutex_);
    const auto next = std::ranges::find_if(
        detections_, [](const Detection* detection) { return detection->pending && !detection->running; });
    if (next == detections_.end()) return {};
    Detection* const detection = *next;
    detections_.splice(detections_.end(), detections_, next);  // the others come first now
    detection->running = true;
    return {detection, *std::exchange(detection->pending, std::nullopt)};
  }

  const bool count_timeouts_;
  std::atomic<int32_t> requests_ = 0;
  std::atomic<int32_t> timeouts_ = 0;

  Mutex mutex_;
  CondVar finished_;
  std::list<Detection*> detections_ ABSL_GUARDED_BY(mutex_);  // the one that was served last is the last
};

class FaceDetectionThreadPool::SessionImpl final : public Session {
 public:
  SessionImpl(std::shared_ptr<FaceDetectionThreadPool> pool, std::unique_ptr<FaceDetectionEngine> engine)
      : pool_(std::move(pool)), detection_{std::move(engine)} {
    pool_->queue_->Add(&detection_);
  }
  ~SessionImpl() override { pool_->queue_->Remove(&detection_); }

  std::shared_ptr<const FaceDetections> Process(const FaceDetectionContextInput& input, Duration timeout) override {
    const auto done = std::make_shared<SoftwareFence>();
    const bool pushed = pool_->queue_->Push(detection_, {input, done});
    pool_->Submit();
    const Status status = pushed ? Fence::WaitWithTimeout(done.get(), timeout)
                                 : ResourceExhaustedError("an earlier frame still waits for a thread");
    pool_->queue_->Count(status.ok());
    if (!status.ok()) {
      LOG_EVERY_N_SEC(WARNING, 1) << "The workload can not be finished successfully in time: " << status
                                  << " will return last valid result instead. Frame number: " << input.frame_number;
    }
    return detection_.last.Get(input.frame_number);
  }

 private:
  const std::shared_ptr<FaceDetectionThreadPool> pool_;
  Detection detection_;
};

FaceDetectionThreadPool::FaceDetectionThreadPool(int32_t number_of_threads, std::string_view name)
    : queue_(std::make_shared<Queue>(/*count_timeouts=*/false)) {
  CHECK(number_of_threads >= 1 && number_of_threads <= kMaxNumberOfThreads)
      << "The number of threads for face detection pool manager must be in the range: [1, " << kMaxNumberOfThreads
      << "]. Actual value: " << number_of_threads;
  threads_ = std::make_unique<ThreadPool>(number_of_threads, name);
}

FaceDetectionThreadPool::FaceDetectionThreadPool(std::shared_ptr<ExternalTaskController> external_tasks,
                                                 bool count_timeouts)
    : queue_(std::make_shared<Queue>(count_timeouts)), external_tasks_(std::move(external_tasks)) {}

FaceDetectionThreadPool::~FaceDetectionThreadPool() = default;

std::unique_ptr<FaceDetectionThreadPool::Session> FaceDetectionThreadPool::AddSession(
    std::unique_ptr<FaceDetectionEngine> engine) {
  return std::make_unique<SessionImpl>(shared_from_this(), std::move(engine));
}

void FaceDetectionThreadPool::Submit() {
  auto work = [weak = std::weak_ptr(queue_)] {
    if (const auto queue = weak.lock()) queue->Work();
  };
  if (threads_ != nullptr) {
    threads_->Schedule(std::move(work));
  } else {
    external_tasks_->SubmitTask(
        {.name = kTaskName, .thread_config = {.priority = Priority::kHigh}, .work = std::move(work)});
  }
}

}  // namespace rezaz
